import type { TransferItem } from "../../bridge/records/transfers.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { useSftpStore } from "../state/sftp-store.ts";

const SINGLE_DELAY_MS = 30;
const FILE_ROWS_DELAY_MS = 100;
const BATCH_DELAY_MS = 500;

/** One buffer for all three events: with one each, an old "queued" could overtake a newer "completed". */
let buffer: TransferItem[] = [];
let pending: { timer: ReturnType<typeof setTimeout>; dueAt: number } | undefined;

/** Merges the core's snapshots into the rows, many in one write. */
export function followTransferProgress(): () => void {
  const { sftp } = window.zyravik;
  const subscriptions = [
    sftp.onTransferProgress((item) => collect([item], SINGLE_DELAY_MS)),
    sftp.onBatchFiles((items) => collect(items, FILE_ROWS_DELAY_MS)),
    sftp.onBatchProgress((items) => collect(items, BATCH_DELAY_MS)),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    buffer = [];
    flushTransferProgress();
  };
}

/** A closed tab leaves its rows behind, and only the core can tell how they have ended. */
const belongsHere = ({ id, sessionId }: TransferItem) =>
  useConnectionStore.getState().sessions.has(sessionId) || useSftpStore.getState().findTransfer(id) !== undefined;

function collect(items: readonly TransferItem[], delayMs: number): void {
  for (const item of items) if (belongsHere(item)) buffer.push(item);
  const dueAt = Date.now() + delayMs;
  if (buffer.length === 0 || (pending && pending.dueAt <= dueAt)) return;
  clearTimeout(pending?.timer);
  pending = { timer: setTimeout(flushTransferProgress, delayMs), dueAt };
}

/** Called before the page changes a row itself, so that nothing older follows its change. */
export function flushTransferProgress(): void {
  clearTimeout(pending?.timer);
  pending = undefined;
  useSftpStore.getState().batchUpdateTransfers(buffer.splice(0).filter(belongsHere));
}
