import type { DetachedWindowState, ExternalSessionTab, ExternalTabPayload } from "../../bridge/records/windows.ts";
import { useRemoteDocumentStore } from "../documents/document-store.ts";
import { getCurrentPath, isConnected } from "../remote-fs/active-session.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { endLeaving, isLeaving, noteLeaving } from "../state/leaving-sessions.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import type { TabEntry } from "../state/tabs.ts";
import { windowId } from "../state/window-kind.ts";
import { terminalInstanceMap } from "../terminal/terminal-cache.ts";
import { t } from "../texts/index.ts";
import { sendLongTexts } from "./long-documents.ts";
import { captureTabState, forgetMovedSession } from "./tab-state.ts";

/** At this place the core chooses one beside this window. */
export const BESIDE_WINDOW = { x: 0, y: 0 };

/** Asks for a new window with the tab. The tab goes from here when that window has it; a failure is notified. */
export async function detachTab(tab: TabEntry, place = BESIDE_WINDOW): Promise<void> {
  try {
    const result = await window.zyravik.system.openNewWindow(describeDetachedTab(tab, place));
    if (!result.success) throw new Error(result.error);
  } catch (error) {
    notify("error", t("tabBar.detachTabFailed", { error: errorMessage(error) || t("tabBar.createWindowFailed") }));
  }
}

function describeDetachedTab(tab: TabEntry, place: { x: number; y: number }): DetachedWindowState {
  const origin = { sourceTabId: tab.id, ...place };
  if (tab.kind === "empty") return { kind: "empty", ...origin, title: t("app.newTab") };
  const { title, sessionId } = tab;
  const { connectionId = "", host = "" } = useConnectionStore.getState().sessions.get(sessionId) ?? {};
  return {
    kind: "session",
    ...origin,
    title,
    sessionId,
    connectionId,
    host,
    sftpRemotePath: getCurrentPath(sessionId),
  };
}

/** Follows the core while it moves tabs between this window and others. The function returned ends that. */
export function followTabHandoffs(): () => void {
  const { system } = window.zyravik;
  const subscriptions = [
    system.onTabStateRequested((handoffId, { sessionId }) =>
      sendTabState(handoffId, sessionId).catch((error) => logFailure("tab-handoff", error)),
    ),
    system.onExternalTabConsumed(externalTabConsumedHandler),
    system.onTabHandoffFailed(undoHandoff),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

async function sendTabState(handoffId: string, sessionId: string): Promise<void> {
  const { system } = window.zyravik;
  noteLeaving(sessionId);
  try {
    const state = await captureTabState(sessionId);
    if (!isLeaving(sessionId)) return;
    // An edit from now on would not reach the other window.
    useRemoteDocumentStore.getState().setSessionConnected(sessionId, false);
    await system.sendTabState(handoffId, { success: true, state: await sendLongTexts(state) });
  } catch (error) {
    await system.sendTabState(handoffId, { success: false, error: errorMessage(error) });
  }
}

function externalTabConsumedHandler(consumed: ExternalTabPayload): void {
  const { tabs, removeTab } = useConnectionStore.getState();
  // An empty tab keeps its id when a session is opened in it.
  if (!tabs.some(({ id, kind }) => id === consumed.sourceTabId && kind === consumed.kind)) return;
  if (consumed.kind === "session") forgetMovedSession(consumed.sessionId);
  else removeTab(consumed.sourceTabId);
  if (tabs.length === 1) window.zyravik.system.closeCurrentWindow();
}

function undoHandoff({ sourceWindowId, sessionId }: ExternalSessionTab): void {
  if (sourceWindowId !== windowId) {
    forgetMovedSession(sessionId);
    return;
  }
  endLeaving(sessionId);
  useRemoteDocumentStore.getState().setSessionConnected(sessionId, isConnected(sessionId));
  terminalInstanceMap.get(sessionId)?.reportSize();
}
