import { useConnectionStore } from "../../state/connection-store.ts";
import { sessionInFront } from "../../state/tabs.ts";
import { cloneSession, restartSession } from "../../tabs/session-actions.ts";

const activeSessionId = (): string => sessionInFront(useConnectionStore.getState()) ?? "";

export const reconnectActiveSession = (): Promise<void> => restartSession(activeSessionId());

/** Opens a second session of the connection in front, in a tab of its own. */
export const cloneActiveSession = (): Promise<void> => cloneSession(activeSessionId());
