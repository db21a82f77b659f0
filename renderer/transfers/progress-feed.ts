import type { TransferItem } from "../../bridge/records/transfers.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import type { TransferRecord } from "../state/transfer-record.ts";

const SINGLE_DELAY_MS = 30;
const FILE_ROWS_DELAY_MS = 100;
const BATCH_DELAY_MS = 500;
/** Each write goes through all rows. So the more there are, the longer the changes are collected. */
const ROWS_PER_MS = 20;

/** One buffer for all three events: with one each, an old "queued" could overtake a newer "completed". */
let buffer: TransferItem[] = [];
/** What the page changes itself, after all that the core has reported. */
const ownUpdates: { id: string; updates: RowUpdates }[] = [];
const removedIds = new Set<string>();
let pending: { timer: ReturnType<typeof setTimeout>; dueAt: number } | undefined;

/** Also worked out from the row as it is then. */
type RowUpdates = Partial<TransferItem> | ((row: TransferRecord) => Partial<TransferItem> | undefined);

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
  if (buffer.length > 0) flushSoon(delayMs);
}

function flushSoon(minDelayMs: number): void {
  const delayMs = Math.max(minDelayMs, useSftpStore.getState().transfers.length / ROWS_PER_MS);
  const dueAt = Date.now() + delayMs;
  if (pending && pending.dueAt <= dueAt) return;
  clearTimeout(pending?.timer);
  pending = { timer: setTimeout(flushTransferProgress, delayMs), dueAt };
}

/** Adds a row in a moment, together with others. */
export const addRow = (row: TransferItem): void => collect([row], SINGLE_DELAY_MS);

/** Changes a row in a moment, together with others: thousands of transfers may end within seconds. */
export function updateTransfer(id: string, updates: RowUpdates): void {
  ownUpdates.push({ id, updates });
  flushSoon(SINGLE_DELAY_MS);
}

/** Removes a row in a moment, together with others. */
export function removeTransfer(id: string): void {
  removedIds.add(id);
  flushSoon(SINGLE_DELAY_MS);
}

/** Called before rows are read or written directly, so that they are up to date and nothing older follows. */
export function flushTransferProgress(): void {
  clearTimeout(pending?.timer);
  pending = undefined;
  const { batchUpdateTransfers, findTransfer, removeTransfers } = useSftpStore.getState();
  batchUpdateTransfers(buffer.splice(0).filter(belongsHere));
  const changes = ownUpdates.splice(0).flatMap(({ id, updates }) => {
    const row = findTransfer(id);
    const changed = row && (typeof updates === "function" ? updates(row) : updates);
    return changed ? { ...changed, id } : [];
  });
  batchUpdateTransfers(changes);
  if (removedIds.size > 0) removeTransfers(new Set(removedIds));
  removedIds.clear();
}
