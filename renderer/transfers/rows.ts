import { kindOf } from "../../bridge/error-kinds.ts";
import type { TransferCallResult, TransferItem, TransferStatus } from "../../bridge/records/transfers.ts";
import { basename } from "../remote-fs/paths.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { generateId } from "../state/generate-id.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus, type TransferRecord } from "../state/transfer-record.ts";
import { t } from "../texts/index.ts";
import { flushTransferProgress } from "./progress-feed.ts";

export type NewRow = Omit<TransferItem, "id" | "status" | "transferred" | "speed">;

/** A row for a transfer that is about to be requested under the row's id. */
export const addQueuedRow = (fields: NewRow): TransferItem => addQueuedRows([fields])[0] as TransferItem;

export function addQueuedRows(newRows: readonly NewRow[]): TransferItem[] {
  const rows = newRows.map(
    (fields): TransferItem => ({ ...fields, id: generateId(), status: "queued", transferred: 0, speed: 0 }),
  );
  // Added in reverse, because the list shows the last row at the top, and the first transfer should start first.
  useSftpStore.getState().batchUpdateTransfers(rows.toReversed());
  return rows;
}

/** A folder's `filename` holds the text of its phase. */
export const nameOf = ({ entryType, filename, remotePath }: TransferRecord): string =>
  entryType === "directory" ? basename(remotePath) : filename;

export const unfinishedRows = (): TransferRecord[] =>
  useSftpStore.getState().transfers.filter(({ status }) => isRunningTransferStatus(status));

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

/** Waits for the end of a transfer and writes it into its row. Never rejects. */
export async function settleRow(id: string, call: Promise<TransferCallResult>): Promise<TransferOutcome> {
  try {
    const result = await call;
    flushTransferProgress();
    const { findTransfer, updateTransfer } = useSftpStore.getState();
    if (result.ok) updateTransfer(id, { status: "completed" });
    // Of a transfer whose session had ended before the request, the core reports nothing.
    else if (result.disconnected && findTransfer(id)?.status === "queued") failRow(id, t("transferPanel.disconnected"));
    return { id, status: result.ok ? "completed" : "stopped" };
  } catch (error) {
    return failRow(id, error) === "failed" ? { id, status: "failed", error } : { id, status: "stopped" };
  }
}

export function failRow(id: string, error: unknown): TransferStatus {
  flushTransferProgress();
  const status = transferFailureStatus(error);
  // Where no byte has moved there is nothing to resume, and the row offers a new download.
  const hasNoProgress = status === "failed" && !useSftpStore.getState().findTransfer(id)?.transferred;
  const updates = { status, error: errorMessage(error), ...(hasNoProgress && { canResume: false }) };
  useSftpStore.getState().updateTransfer(id, updates);
  return status;
}

function transferFailureStatus(error: unknown): TransferStatus {
  const kind = kindOf(error);
  return kind === "paused" || kind === "cancelled" ? kind : "failed";
}
