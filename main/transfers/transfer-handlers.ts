import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { coreFailure, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { TransferCallResult } from "../../bridge/records/transfers.ts";
import { rootTransferId } from "../../bridge/transfer-ids.ts";
import { type IpcEvent, registerHandle } from "../ipc/frame.ts";
import { onSessionHandedOff } from "../ipc/hand-off.ts";
import { onEntryMoved } from "../sftp/moved-entries.ts";
import { isOnSameServer } from "../sftp/repairs.ts";
import { sessionUnavailableError } from "../ssh/lost-session.ts";
import { sshManager } from "../ssh/manager.ts";
import { onBeforeDisconnect } from "../ssh/scopes.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import {
  discardResumableTransfers,
  getResumableTransfers,
  isOpenElsewhere,
  loadResumableTransfers,
} from "./resumable-transfers.ts";
import { claimTarget } from "./target-claims.ts";
import {
  cancelTransfer,
  closeSession,
  download,
  failSession,
  interruptSession,
  isTransferActive,
  pauseTransfer,
  resumeTransfer,
  stopAllTransfers,
  upload,
  waitForStoppedTransfers,
} from "./transfer-manager.ts";
import {
  getActiveTransferSnapshots,
  handoffSessionTransfers,
  openTransferRoute,
  routeOf,
  type TransferRoute,
} from "./transfer-routing.ts";
import { transferStore } from "./transfer-store.ts";

export function registerTransferIpcHandlers(): void {
  loadResumableTransfers();

  registerHandle(IPC_CHANNELS.SFTP_UPLOAD, (event, ...args) => {
    const [sessionId, localPath, remotePath, id, policy = "overwrite", seenTarget] = args;
    debugLog("sftp", `upload start session=${sessionId} local=${localPath} remote=${remotePath}`);
    const transfer = { id, sessionId, localPath, remotePath, policy, seenTarget };
    return answer(event, sessionId, id, (route) => upload(transfer, route));
  });
  registerHandle(IPC_CHANNELS.SFTP_DOWNLOAD, (event, ...args) => {
    const [sessionId, remotePath, localPath, id, isDirectory, packed, policy = "overwrite", seenTarget] = args;
    if (!sshManager.isConnected(sessionId)) throw sessionUnavailableError("SSH not connected");
    const paths = `remote=${remotePath} local=${localPath}`;
    debugLog("sftp", `download start session=${sessionId} ${paths} directory=${isDirectory} packed=${packed}`);
    const transfer = { id, sessionId, localPath, remotePath, isDirectory, packed, policy, seenTarget };
    return answer(event, sessionId, id, (route) => download(transfer, route));
  });
  registerHandle(IPC_CHANNELS.SFTP_RESUME, (event, sessionId, id, seenTarget) => {
    debugLog("sftp", `resume requested session=${sessionId} transfer=${id}`);
    return answer(event, sessionId, id, (route) => {
      if (isOpenElsewhere(transferStore.get(id), event.windowId)) throw coreFailure("该传输属于另一个窗口中的会话");
      return resumeTransfer({ sessionId, id, seenTarget }, route);
    });
  });
  registerHandle(IPC_CHANNELS.SFTP_CLAIM_TARGET, ({ windowId }, sessionId, direction, target) =>
    claimTarget(windowId, { sessionId, direction, localPath: target, remotePath: target }),
  );
  registerHandle(IPC_CHANNELS.SFTP_PAUSE, (_, id) => pauseTransfer(id));
  registerHandle(IPC_CHANNELS.SFTP_CANCEL, cancel);

  registerHandle(IPC_CHANNELS.SFTP_ACTIVE_TRANSFERS, (_, sessionId) => getActiveTransferSnapshots(sessionId));
  registerHandle(IPC_CHANNELS.SFTP_RESUME_QUERY, ({ windowId }, sessionId) =>
    getResumableTransfers({ sessionId, windowId, isActive: isTransferActive }),
  );
  registerHandle(IPC_CHANNELS.SFTP_DISCARD_RESUMABLE, ({ windowId }, sessionId, ids, allClaimable = false) =>
    discardResumableTransfers({ sessionId, windowId, isActive: isTransferActive }, ids, allClaimable),
  );

  onEntryMoved((sessionId, oldPath, newPath) =>
    transferStore.moveUploads(oldPath, newPath, (record) => isOnSameServer(record, sessionId)),
  );
  sshManager.on("lost", interruptSession);
  sshManager.on("ended", failSession);
  onBeforeDisconnect(closeSession);
  onSessionHandedOff(handoffSessionTransfers);
  stopAtQuit("services", stopAllTransfers);
  stopAtQuit("repairs", waitForStoppedTransfers);
}

/**
 * Runs a transfer for the page. Outcomes that the page has to distinguish are returned; any other failure is thrown.
 */
async function answer(
  { windowId }: IpcEvent,
  sessionId: string,
  transferId: string,
  run: (route: TransferRoute) => Promise<void>,
): Promise<TransferCallResult> {
  const route = openTransferRoute(transferId, sessionId, windowId);
  try {
    await run(route);
    return { ok: true };
  } catch (error) {
    debugLog("sftp", `transfer=${transferId} session=${sessionId} ended: ${messageOf(error)}`);
    const kind = kindOf(error);
    if (kind === "session-unavailable") return { ok: false, disconnected: true };
    if (kind === "paused") return { ok: false, paused: true };
    if (kind === "cancelled") return { ok: false, cancelled: true };
    if (kind !== "expired") throw error;
    const item = route.snapshots.get(transferId);
    if (item) route.onProgress({ ...item, sessionId, status: "failed", canResume: false, error: textForUser(error) });
    return { ok: false, expired: true };
  } finally {
    route.close();
  }
}

/** Cancels a transfer. The id of a file in a folder transfer cancels the whole folder. */
async function cancel({ windowId }: IpcEvent, id: string): Promise<void> {
  const rootId = routeOf(id) ? id : rootTransferId(id);
  const route = routeOf(rootId);
  if (route?.windowId !== windowId) return debugLog("sftp", `cancel ignored (no ownership) transfer=${id}`);
  const cancelled = await cancelTransfer(rootId);
  if (!cancelled) return;
  route.onProgress(cancelled);
  route.expireLater();
}
