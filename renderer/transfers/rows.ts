import { kindOf } from "../../bridge/error-kinds.ts";
import type { TransferCallResult, TransferItem, TransferStatus } from "../../bridge/records/transfers.ts";
import { basename } from "../remote-fs/paths.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { generateId } from "../state/generate-id.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { findSessionTab } from "../state/tabs.ts";
import { isRunningTransferStatus, type TransferRecord } from "../state/transfer-record.ts";
import { t } from "../texts/index.ts";
import { addRow, flushTransferProgress, updateTransfer } from "./progress-feed.ts";

export type NewRow = Omit<TransferItem, "id" | "status" | "transferred" | "speed">;

const queuedRow = (fields: NewRow): TransferItem => ({
  ...fields,
  id: generateId(),
  status: "queued",
  transferred: 0,
  speed: 0,
});

/** Returns a row for a transfer that is about to be requested under the row's id. The list shows it in a moment. */
export function addQueuedRow(fields: NewRow): TransferItem {
  const row = queuedRow(fields);
  addRow(row);
  return row;
}

export function addQueuedRows(newRows: readonly NewRow[]): TransferItem[] {
  const rows = newRows.map(queuedRow);
  // Added in reverse, because the list shows the last row at the top, and the first transfer should start first.
  useSftpStore.getState().batchUpdateTransfers(rows.toReversed());
  return rows;
}

/** A folder's `filename` holds the text of its phase. */
export const nameOf = ({ entryType, filename, remotePath }: TransferRecord): string =>
  entryType === "directory" ? basename(remotePath) : filename;

export function unfinishedRows(): TransferRecord[] {
  flushTransferProgress();
  return useSftpStore.getState().transfers.filter(({ status }) => isRunningTransferStatus(status));
}

/** Those of the rows whose transfers have not begun. */
export function stillQueued(rows: readonly TransferItem[]): TransferRecord[] {
  const ids = new Set(rows.map(({ id }) => id));
  return unfinishedRows().filter(({ id, status }) => status === "queued" && ids.has(id));
}

/** Whether a row's remote path is one on the server of this session. */
export function isOfSameConnection(row: TransferRecord, sessionId: string): boolean {
  if (row.sessionId === sessionId) return true;
  const connectionId = useConnectionStore.getState().sessions.get(sessionId)?.connectionId;
  return connectionId !== undefined && row.connectionId === connectionId;
}

/** "stopped": paused, cancelled or cut off, which the core reports itself. The id is that of its row. */
export type TransferOutcome = { id: string } & (
  | { status: "completed" | "stopped" }
  | { status: "failed"; error: unknown }
);

/** Waits for the end of a transfer. Its row shows that in a moment. Never rejects. */
export async function settleRow(id: string, call: Promise<TransferCallResult>): Promise<TransferOutcome> {
  try {
    const result = await call;
    if (result.ok) updateTransfer(id, { status: "completed" });
    // Of a transfer whose session had ended before the request, the core reports nothing.
    else if (result.disconnected) updateTransfer(id, (row) => (row.status === "queued" ? notBegun(row) : undefined));
    return { id, status: result.ok ? "completed" : "stopped" };
  } catch (error) {
    const status = transferFailureStatus(error);
    updateTransfer(id, ({ transferred }) => ({
      status,
      error: errorMessage(error),
      // Where no byte has moved there is nothing to resume, and the row offers a new download.
      ...(status === "failed" && transferred === 0 && { canResume: false }),
    }));
    return status === "failed" ? { id, status, error } : { id, status: "stopped" };
  }
}

/** For a transfer that the core knew nothing of yet when its link was lost or its tab was closed. */
export function notBegun({ sessionId }: TransferItem): Partial<TransferItem> {
  const isOpen = findSessionTab(useConnectionStore.getState(), sessionId) !== undefined;
  if (!isOpen) return { status: "cancelled", canResume: false };
  return { status: "failed", canResume: false, error: t("transferPanel.disconnected") };
}

function transferFailureStatus(error: unknown): TransferStatus {
  const kind = kindOf(error);
  return kind === "paused" || kind === "cancelled" ? kind : "failed";
}
