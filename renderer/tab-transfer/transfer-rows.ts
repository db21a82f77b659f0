import { onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus, type TransferRecord } from "../state/transfer-record.ts";
import { flushTransferProgress } from "../transfers/progress-feed.ts";
import { showUploaded } from "../transfers/upload.ts";

/** The rows that only this page still knows. What runs, the next window learns from the core. */
export function captureFinishedTransfers(sessionId: string): TransferRecord[] {
  flushTransferProgress();
  const { transfers } = useSftpStore.getState();
  return transfers.filter(
    (row) => row.sessionId === sessionId && !row.isHistorical && !isRunningTransferStatus(row.status),
  );
}

export async function restoreTransfers(sessionId: string, finished: readonly TransferRecord[] = []): Promise<void> {
  const { batchUpdateTransfers } = useSftpStore.getState();
  batchUpdateTransfers(finished);
  const active = await window.zyravik.sftp.getActiveTransfers(sessionId);
  flushTransferProgress();
  batchUpdateTransfers(active);
  // The files of a folder have its id with ":" and a number.
  const uploads = active.filter(
    ({ id, direction, status }) => direction === "upload" && isRunningTransferStatus(status) && !id.includes(":"),
  );
  if (uploads.length > 0) showWhenUploaded(sessionId, new Set(uploads.map(({ id }) => id)));
}

/** The page that has started an upload lists its target again at the end, but that is another page here. */
function showWhenUploaded(sessionId: string, ids: Set<string>): void {
  const subscriptions = [
    useSftpStore.subscribe(({ transfers }, before) => {
      if (transfers === before.transfers) return;
      const ended = transfers.filter(({ id, status }) => !isRunningTransferStatus(status) && ids.delete(id));
      if (ids.size === 0) stop();
      const remotePaths = ended.map(({ remotePath }) => remotePath);
      void showUploaded(sessionId, remotePaths);
    }),
    onSessionReleased((released) => released === sessionId && stop()),
  ];
  function stop(): void {
    for (const unsubscribe of subscriptions) unsubscribe();
  }
}
