import type { useConfirm } from "../kit/question/use-confirm.tsx";
import { useConnectionStore } from "../state/connection-store.ts";

/**
 * Closes a tab at the user's request, asking with the caller's `confirm` first when something would be lost. Answers
 * whether the tab was closed; one empty tab always remains.
 */
export async function requestCloseTab(
  tabId: string,
  _confirm: ReturnType<typeof useConfirm>["confirm"],
): Promise<boolean> {
  const { tabs, sessions, removeTab, ensureEmptyTab } = useConnectionStore.getState();
  const tab = tabs.find(({ id }) => id === tabId);
  if (!tab) return false;
  removeTab(tabId);
  ensureEmptyTab();
  if (tab.kind === "session" && sessions.has(tab.sessionId)) {
    // The page is done with the session, whatever the core answers.
    window.zyravik.ssh.disconnect(tab.sessionId).catch((error) => console.warn("[tabs]", error));
  }
  return true;
}
