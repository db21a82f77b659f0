import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus, type TransferRecord } from "../state/transfer-record.ts";
import { flushTransferProgress } from "../transfers/progress-feed.ts";
import { showWhenUploaded } from "../transfers/session-transfers.ts";

/** The rows that only this page still knows. What runs, the next window learns from the core. */
export function captureFinishedTransfers(sessionId: string): TransferRecord[] {
  flushTransferProgress();
  const { transfers } = useSftpStore.getState();
  return transfers.filter(
    (row) => row.sessionId === sessionId && !row.isHistorical && !isRunningTransferStatus(row.status),
  );
}

/** Shows what runs for a session that has just come here. */
export async function restoreTransfers(sessionId: string): Promise<void> {
  const active = await window.zyravik.sftp.getActiveTransfers(sessionId);
  flushTransferProgress();
  useSftpStore.getState().batchUpdateTransfers(active);
  showWhenUploaded(sessionId, active);
}
