import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import type { ReattachData, TabState } from "../../bridge/records/windows.ts";
import { useRemoteDocumentStore } from "../documents/document-store.ts";
import { waitForSaves } from "../documents/save-file.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { generateId } from "../state/generate-id.ts";
import { releaseSession } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { findSessionTab } from "../state/tabs.ts";
import type { TransferRecord } from "../state/transfer-record.ts";
import { captureTerminalForTransfer, primeTerminalSnapshot } from "../terminal/terminal-cache.ts";
import { captureTerminalCwd, restoreTerminalCwd } from "../terminal/working-directory.ts";
import { captureMonitorSnapshot, type MonitorSnapshot, restoreMonitorSnapshot } from "./monitor-snapshot.ts";
import { captureSftpSnapshot, restoreSftpSnapshot, type SftpTabSnapshot } from "./sftp-snapshot.ts";
import { captureFinishedTransfers, restoreTransfers } from "./transfer-rows.ts";

/** All that this window shows of a session. The core holds the session's output meanwhile. */
export async function captureTabState(sessionId: string): Promise<TabState> {
  const terminal = await captureTerminalForTransfer(sessionId);
  await waitForSaves(sessionId);
  const state = useConnectionStore.getState();
  const tab = findSessionTab(state, sessionId);
  if (!tab) throw new Error("该标签已关闭");
  const { connectionId = "", host = "" } = state.sessions.get(sessionId) ?? {};
  return {
    title: tab.title,
    connectionId,
    host,
    terminalBuffer: terminal.text,
    terminalSize: terminal.size,
    workingDirectory: captureTerminalCwd(sessionId),
    commandHistory: useAppStore.getState().commandHistory,
    sftpSnapshot: captureSftpSnapshot(sessionId),
    monitorSnapshot: captureMonitorSnapshot(sessionId),
    finishedTransfers: captureFinishedTransfers(sessionId),
  };
}

/** Of a session that this window has just claimed. */
export async function fetchTabState(sessionId: string): Promise<ReattachData> {
  const data = await window.zyravik.system.fetchReattachData(sessionId);
  if (!data) throw new Error("Detached session state is unavailable");
  return data;
}

/** The tab comes last, so that its views find everything in place and ask the server for none of it. */
export async function restoreTabState(data: ReattachData, status: SshSessionStatus, slot?: number): Promise<void> {
  const { sessionId, connectionId, title, host } = data;
  restoreMonitorSnapshot(sessionId, data.monitorSnapshot as MonitorSnapshot | undefined);
  restoreSftpSnapshot(sessionId, data.sftpSnapshot as SftpTabSnapshot | undefined);
  useRemoteDocumentStore.getState().setSessionConnected(sessionId, status === "connected");
  restoreTerminalCwd(sessionId, data.workingDirectory);
  primeTerminalSnapshot(sessionId, { text: data.terminalBuffer, size: data.terminalSize });

  const { addSession, addTab } = useConnectionStore.getState();
  addSession({ id: sessionId, connectionId, connectionName: title, host, status, cols: 120, rows: 40, connectedAt: 0 });
  addTab({ id: generateId(), kind: "session", sessionId, title, icon: "ssh" }, slot);
  await restoreTransfers(sessionId, data.finishedTransfers as TransferRecord[] | undefined);
}

/** Drops the tab and all else of a session that another window shows. The session stays open. */
export function forgetMovedSession(sessionId: string): void {
  const state = useConnectionStore.getState();
  const tab = findSessionTab(state, sessionId);
  if (tab) state.removeTab(tab.id);
  state.removeSession(sessionId);
  releaseSession(sessionId);
  useSftpStore.getState().releaseTransfers(sessionId);
}
