import { rootTransferId } from "../../bridge/transfer-ids.ts";
import { onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus, type TransferRecord } from "../state/transfer-record.ts";
import { takeOverTransfers } from "../transfers/list/popover-store.ts";
import { flushTransferProgress } from "../transfers/progress-feed.ts";
import { followTakenOver } from "../transfers/session-transfers.ts";

const isRunning = ({ status }: TransferRecord): boolean => isRunningTransferStatus(status);

/** Leaves out the files of folders that are still moving: the next page gets these from the core. */
export function captureTransfers(sessionId: string): TransferRecord[] {
  flushTransferProgress();
  const { transfers } = useSftpStore.getState();
  return transfers.filter(
    (row) => row.sessionId === sessionId && !row.isHistorical && (!isRunning(row) || rootTransferId(row.id) === row.id),
  );
}

interface Arrival {
  /** Those that ran when their rows were captured: only the core knows whether they still do. */
  formerlyRunning: TransferRecord[];
  end(): void;
}

/** What has come with each session, until the core has told what still runs. */
const arrivals = new Map<string, Arrival>();
onSessionReleased((sessionId) => arrivals.delete(sessionId));

export function restoreFinishedTransfers(sessionId: string, rows: readonly TransferRecord[]): void {
  arrivals.set(sessionId, { formerlyRunning: rows.filter(isRunning), end: takeOverTransfers(sessionId) });
  useSftpStore.getState().batchUpdateTransfers(rows.filter((row) => !isRunning(row)));
}

/** Shows what runs for a session that has just come here. */
export async function restoreRunningTransfers(sessionId: string): Promise<void> {
  const items = await window.zyravik.sftp.getActiveTransfers(sessionId);
  flushTransferProgress();
  const { transfers, batchUpdateTransfers } = useSftpStore.getState();
  const arrival = arrivals.get(sessionId);
  const sizes = new Map([...transfers, ...(arrival?.formerlyRunning ?? [])].map(({ id, size }) => [id, size]));
  arrivals.delete(sessionId);
  // The core also names what has just finished; a row that the user has cleared does not come back for that.
  const shown = items.filter((item) => isRunningTransferStatus(item.status) || sizes.has(rootTransferId(item.id)));
  // The core learns a file's size only when its turn comes.
  batchUpdateTransfers(shown.map((item) => ({ ...item, size: item.size || (sizes.get(item.id) ?? 0) })));
  arrival?.end();
  followTakenOver(sessionId, shown);
}
