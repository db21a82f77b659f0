/*
 * Lets a page start and cancel rclone copies over IPC, and carries the manager's progress back to
 * it. A start needs the connection settings of an existing session, and claims the transfer for
 * the calling page. That claim decides which window receives the progress, until the copy ends or
 * is cancelled. The end of a session and the quit of the application also reach the manager from
 * here.
 */
import { IPC_CHANNELS } from "../../../bridge/catalogue.ts";
import { claimTransferAccess, transferAccess } from "../../ipc/access.ts";
import { type IpcEvent, registerHandle, registerOn } from "../../ipc/frame.ts";
import { sendToPage } from "../../ipc/pages.ts";
import { sshManager } from "../../ssh/manager.ts";
import { stopAtQuit } from "../../utils/stop-at-quit.ts";
import { isAvailable } from "./program.ts";
import type { RcloneTransferOptions } from "./rclone-copy.ts";
import { rcloneManager } from "./rclone-manager.ts";

export function registerRcloneIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.RCLONE_AVAILABLE, isAvailable);
  registerHandle(IPC_CHANNELS.RCLONE_DOWNLOAD, (event, sessionId, remotePath, localPath, transferId) =>
    start(event, sessionId, transferId, { direction: "download", remotePath, localPath }),
  );
  registerHandle(IPC_CHANNELS.RCLONE_UPLOAD, (event, sessionId, localPath, remotePath, transferId) =>
    start(event, sessionId, transferId, { direction: "upload", remotePath, localPath }),
  );
  registerOn(IPC_CHANNELS.RCLONE_CANCEL, (_, transferId) => {
    if (!rcloneManager.getProgress(transferId)) return;
    rcloneManager.cancelTransfer(transferId);
    // The manager does not report a cancel, so the callback in `start` would not revoke the
    // access.
    transferAccess.revokeTransfer(transferId);
  });

  // rclone has its own connection, so it continues while the session is reconnecting.
  sshManager.on("ended", (sessionId) => rcloneManager.closeSession(sessionId));
  stopAtQuit("services", () => rcloneManager.destroy());
}

function start(event: IpcEvent, sessionId: string, transferId: string, options: RcloneTransferOptions): string {
  const connection = sshManager.getConnectionConfig(sessionId);
  if (!connection) throw new Error("Connection config not found");
  claimTransferAccess(event, transferId, sessionId);
  rcloneManager.startTransfer(transferId, { sessionId, connection }, options, (progress) => {
    // Looked up for each record, so nothing is sent when no window owns the transfer. The final
    // record goes out before the access is revoked.
    const windowId = transferAccess.ownerOf(transferId);
    if (windowId !== undefined) sendToPage(windowId, IPC_CHANNELS.RCLONE_PROGRESS, transferId, progress);
    if (progress.status !== "running") transferAccess.revokeTransfer(transferId);
  });
  return transferId;
}
