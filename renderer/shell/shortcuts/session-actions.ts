import { cloneSession, restartSession } from "../../sessions/session-actions.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { sessionInFront } from "../../state/tabs.ts";

const activeSessionId = (): string => sessionInFront(useConnectionStore.getState()) ?? "";

export const reconnectActiveSession = (): Promise<void> => restartSession(activeSessionId());

/** Opens a second session of the connection in front, in a tab of its own. */
export const cloneActiveSession = (): Promise<void> => cloneSession(activeSessionId());
