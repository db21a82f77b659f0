import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import type { ReattachData, TabState } from "../../bridge/records/windows.ts";
import { getUnsentLine, restoreUnsentLine } from "../command-bar/use-command-line.ts";
import { useRemoteDocumentStore } from "../documents/document-store.ts";
import { documentsInSaving, saveFile, waitForSaves } from "../documents/save-file.ts";
import { showFailure } from "../sessions/session-events.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { generateId } from "../state/generate-id.ts";
import { releaseSession } from "../state/session-lifecycle.ts";
import type { SessionEntry } from "../state/sessions.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { findSessionTab } from "../state/tabs.ts";
import type { TransferRecord } from "../state/transfer-record.ts";
import {
  captureTerminalForTransfer,
  primeTerminalSnapshot,
  type TerminalSnapshot,
} from "../terminal/terminal-cache.ts";
import { captureTerminalCwd, restoreTerminalCwd } from "../terminal/working-directory.ts";
import { withLongTexts } from "./long-documents.ts";
import { captureMonitorSnapshot, type MonitorSnapshot, restoreMonitorSnapshot } from "./monitor-snapshot.ts";
import { captureSftpCopy, captureSftpSnapshot, restoreSftpSnapshot, type SftpTabSnapshot } from "./sftp-snapshot.ts";
import { captureTransfers, restoreFinishedTransfers, restoreRunningTransfers } from "./transfer-rows.ts";

/** All that this window shows of a session. The core holds the session's output meanwhile. */
export async function captureTabState(sessionId: string): Promise<TabState> {
  const terminal = await captureTerminalForTransfer(sessionId);
  await waitForSaves(sessionId);
  return {
    ...captureTabCopy(sessionId),
    terminalBuffer: terminal.text,
    terminalSize: terminal.size,
    commandHistory: useAppStore.getState().commandHistory,
    sftpSnapshot: captureSftpSnapshot(sessionId),
    documentsInSaving: documentsInSaving(sessionId),
    monitorSnapshot: captureMonitorSnapshot(sessionId),
    transfers: captureTransfers(sessionId),
  };
}

/** What nobody but this window knows of a session, small enough to be sent after every change. */
export function captureTabCopy(sessionId: string): TabState {
  const state = useConnectionStore.getState();
  const tab = findSessionTab(state, sessionId);
  if (!tab) throw new Error("该标签已关闭");
  const session = state.sessions.get(sessionId);
  return {
    title: tab.title,
    pinned: tab.pinned,
    connectionId: session?.connectionId ?? "",
    host: session?.host ?? "",
    session,
    terminalBuffer: "",
    workingDirectory: captureTerminalCwd(sessionId),
    commandHistory: [],
    unsentLine: getUnsentLine(sessionId),
    sftpSnapshot: captureSftpCopy(sessionId),
  };
}

/** Fetches the state of a tab whose session this window has just claimed. */
export async function fetchTabState(sessionId: string): Promise<ReattachData> {
  const data = await window.zyravik.system.fetchReattachData(sessionId);
  if (!data) throw new Error("Detached session state is unavailable");
  return withLongTexts(data);
}

/** The tab comes last, so that its views find everything in place and ask the server for none of it. */
export async function restoreTabState(data: ReattachData, status: SshSessionStatus, slot?: number): Promise<void> {
  const { sessionId, connectionId, title, pinned, host } = data;
  restoreSessionView(sessionId, data, { text: data.terminalBuffer, size: data.terminalSize }, status);

  const { addSession, addTab } = useConnectionStore.getState();
  const former = data.session as SessionEntry | undefined;
  const isStillFailed = former?.status === "error" && status === "disconnected";
  // The page before was asking for another password.
  const refusal = former?.status === "connecting" && status === "disconnected" ? former.refusal : undefined;
  addSession({
    connectionName: title,
    cols: 120,
    rows: 40,
    ...former,
    id: sessionId,
    connectionId,
    host,
    status: isStillFailed ? "error" : refusal ? "connecting" : status,
  });
  addTab({ id: generateId(), kind: "session", sessionId, title, pinned, icon: "ssh" }, slot);
  if (refusal) showFailure(sessionId, former?.error ?? "", refusal.kind, refusal.jumpHost);
  await restoreRunningTransfers(sessionId);
}

/**
 * Saves once more what the page before was saving, since the answer goes there. Call it only when the session cannot go
 * back to that page.
 */
export function saveAgain({ documentsInSaving = [] }: Partial<TabState>): void {
  for (const id of documentsInSaving) void saveFile(id);
}

/** Puts in place what the views of a session begin with. */
export function restoreSessionView(
  sessionId: string,
  state: Partial<TabState>,
  terminal: TerminalSnapshot,
  status: SessionEntry["status"],
): void {
  restoreMonitorSnapshot(sessionId, state.monitorSnapshot as MonitorSnapshot | undefined);
  restoreSftpSnapshot(sessionId, state.sftpSnapshot as SftpTabSnapshot | undefined);
  useRemoteDocumentStore.getState().setSessionConnected(sessionId, status === "connected");
  restoreTerminalCwd(sessionId, state.workingDirectory ?? {});
  restoreUnsentLine(sessionId, state.unsentLine ?? "");
  primeTerminalSnapshot(sessionId, terminal);
  restoreFinishedTransfers(sessionId, (state.transfers as TransferRecord[] | undefined) ?? []);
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
