import { useConnectionStore } from "../../state/connection-store.ts";
import { cloneSession, restartSession } from "../../tabs/session-actions.ts";

function activeSessionId(): string {
  const { tabs, activeTabId } = useConnectionStore.getState();
  const tab = tabs.find(({ id }) => id === activeTabId);
  return tab?.kind === "session" ? tab.sessionId : "";
}

export const reconnectActiveSession = (): Promise<void> => restartSession(activeSessionId());

/** Opens a second session of the connection in front, in a tab of its own. */
export const cloneActiveSession = (): Promise<void> => cloneSession(activeSessionId());
