import { type ChannelResult, IPC_CHANNELS } from "../../../bridge/catalogue.ts";
import { kindOf } from "../../../bridge/error-kinds.ts";
import type {
  DetachedWindowState,
  ExternalTabPayload,
  OpenWindowResult,
  ReattachData,
} from "../../../bridge/records/windows.ts";
import type { Desktop } from "../../../desktop/types.ts";
import { requireSessionAccess, sessionAccess } from "../../ipc/access.ts";
import { type IpcEvent, registerHandle, registerOn } from "../../ipc/frame.ts";
import { sendToPage } from "../../ipc/pages.ts";
import { sshManager } from "../../ssh/manager.ts";
import { settingsStore } from "../../store/stores.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { requestWindowClose } from "../../windows/closing.ts";
import { readSettings } from "../workbench-window.ts";
import { childSessionMap, createChildWindow, findWindow, windowIdAt } from "./detached-window.ts";
import { takeLongTexts } from "./page-reload.ts";
import { PendingWindowHandoff, pendingWindowHandoffs } from "./window-handoff.ts";

/** Registers the handlers that move a tab to a new window or to one that is already open. */
export function registerTabHandoffHandlers(desktop: Desktop): void {
  registerHandle(IPC_CHANNELS.SYSTEM_OPEN_NEW_WINDOW, (event, tab) => detachTab(desktop, event, tab));
  registerHandle(IPC_CHANNELS.SYSTEM_CONSUME_EXTERNAL_TAB, takeOverTab);
  registerHandle(IPC_CHANNELS.SYSTEM_SEND_TAB_STATE, ({ window, windowId }, handoffId, reply) => {
    const handoff = pendingWindowHandoffs.get(handoffId);
    if (handoff?.source !== window) return;
    if (reply.success) handoff.receiveState(takeLongTexts(windowId, reply.state));
    else handoff.fail(new Error(reply.error));
  });
  registerHandle(IPC_CHANNELS.SYSTEM_FETCH_REATTACH_DATA, (_, sessionId) => readReattachData(sessionId));
  registerOn(IPC_CHANNELS.SYSTEM_RENDERER_READY, ({ window }, report) => {
    const { handoffId = "", success, error } = report ?? {};
    window.focus().catch((reason) => debugLog("window", messageOf(reason)));
    const handoff = pendingWindowHandoffs.get(handoffId);
    if (handoff?.targetWindowId !== window.id) return;
    if (success === false) handoff.fail(new Error(error || "Detached window failed to restore the tab"));
    else handoff.complete();
  });
  registerOn(IPC_CHANNELS.SYSTEM_CLOSE_CHILD_BY_SESSION, async (_, sessionId) => {
    const window = childSessionMap.get(sessionId);
    if (window) await requestWindowClose(window);
  });
}

async function detachTab(desktop: Desktop, event: IpcEvent, state: DetachedWindowState): Promise<OpenWindowResult> {
  const origin = { sourceWindowId: windowIdAt(event.senderUrl), sourceTabId: state.sourceTabId };
  const sessionId = state.kind === "session" ? requireSessionAccess(event, state.sessionId) : undefined;
  const tab: ExternalTabPayload = sessionId ? { kind: "session", ...origin, sessionId } : { kind: "empty", ...origin };
  const handoff = new PendingWindowHandoff(event.window, tab);
  openTargetWindow(desktop, handoff, state).catch((error) => {
    console.error("[reattach] createChildWindow failed:", messageOf(error));
    handoff.fail(new Error(messageOf(error)));
  });
  const failure = await handoff.outcome;
  return failure ? { success: false, error: failure.message } : { success: true, sessionId };
}

async function openTargetWindow(desktop: Desktop, handoff: PendingWindowHandoff, state: DetachedWindowState) {
  const { window, load } = await createChildWindow(desktop, handoff.source, state);
  // After a failure the window is closed without asking. The session is back in the source window, and this page may
  // not answer.
  void handoff.outcome.then((failure) => failure && window.destroy());
  if (!handoff.isPending) return;
  handoff.setTarget(window);
  await load(handoff.id);
}

/**
 * Moves a tab to the window whose page has requested it. The tab of a session stays in the source window until that
 * page reports that it has restored the tab.
 */
async function takeOverTab(
  { window }: IpcEvent,
  tab: ExternalTabPayload,
): Promise<ChannelResult<"system:consume-external-tab">> {
  const source = findWindow(tab.sourceWindowId);
  if (!source || source === window) return { success: false };
  if (tab.kind === "empty") {
    sendToPage(source.id, IPC_CHANNELS.SYSTEM_EXTERNAL_TAB_CONSUMED, tab);
    return { success: true };
  }
  sessionAccess.assertOwner(tab.sessionId, source.id);
  const handoff = new PendingWindowHandoff(source, tab);
  handoff.setTarget(window);
  try {
    await handoff.claim();
  } catch (error) {
    if (kindOf(error) === "timeout" || source.isDestroyed) return { success: false };
    throw error;
  }
  return { success: true, status: sshManager.getStatus(tab.sessionId), handoffId: handoff.id };
}

async function readReattachData(sessionId: string): Promise<ReattachData | null> {
  // These two keys are not in the schema of the settings, but unknown keys are kept.
  const settings: object = await readSettings(settingsStore);
  const { sidebarVisible = true, sftpPanelVisible = true } = settings as Partial<ReattachData>;
  for (const { id, tab, state } of pendingWindowHandoffs.values()) {
    if (tab.kind !== "session" || tab.sessionId !== sessionId || !state) continue;
    const { sourceWindowId, sourceTabId } = tab;
    return { ...state, sessionId, sidebarVisible, sftpPanelVisible, handoffId: id, sourceWindowId, sourceTabId };
  }
  return null;
}
