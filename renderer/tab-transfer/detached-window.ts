import type { TabState } from "../../bridge/records/windows.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { isDetachedWindow } from "../state/window-kind.ts";
import { settingsLoaded } from "../state/workbench-store.ts";
import { loadTerminals } from "../terminal/use-terminal-screen.ts";
import { t } from "../texts/index.ts";
import { fetchTabState, restoreTabState, saveAgain } from "./tab-state.ts";

/** Gives a detached window the tab that it was made for, and tells the core how that went. */
export async function childWindowReattach(): Promise<void> {
  if (!isDetachedWindow) return;
  const { system } = window.zyravik;
  const query = new URLSearchParams(location.search);
  const handoffId = takeHandoffId();
  if (!handoffId || query.get("tabKind") === "empty") {
    useConnectionStore.getState().ensureEmptyTab();
    await Promise.all([useAppStore.getState().loadCommandHistory(), settingsLoaded()]);
    if (handoffId) system.rendererReady({ handoffId, success: true });
    return;
  }
  const sessionId = query.get("sid");
  if (!sessionId) {
    logFailure("reattach", "子窗口 URL 缺少 sid 参数");
    return system.closeCurrentWindow();
  }
  try {
    // The session's output is held from the claim on, so this window gets ready first.
    await Promise.all([settingsLoaded(), loadTerminals()]);
    const data = await restoreSessionTab(sessionId);
    system.rendererReady({ handoffId, sessionId, success: true });
    saveAgain(data);
  } catch (error) {
    const message = errorMessage(error);
    logFailure("reattach", "子窗口恢复失败:", error);
    notify("error", t("app.restoreTabFailed", { message: message || t("errorBoundary.unknownError") }));
    system.rendererReady({ handoffId, sessionId, success: false, error: message || "Session restore failed" });
  }
}

/** Takes the id out of the address: after a reload this window brings its tabs back like any other. */
function takeHandoffId(): string | null {
  const address = new URL(location.href);
  const handoffId = address.searchParams.get("handoff");
  address.searchParams.delete("handoff");
  history.replaceState(null, "", address);
  return handoffId;
}

async function restoreSessionTab(sessionId: string): Promise<TabState> {
  const status = await window.zyravik.ssh.reattach(sessionId);
  const data = await fetchTabState(sessionId);
  const { title, sidebarVisible, sftpPanelVisible, commandHistory } = data;
  if (status !== "connected") notify("warning", t("app.connectionStatusNotice", { title, status }));
  useAppStore.setState({ sidebarVisible, sftpPanelVisible, commandHistory });
  await restoreTabState(data, status);
  return data;
}
