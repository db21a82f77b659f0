import type { ConflictPolicy, TransferCallResult, TransferItem } from "../../bridge/records/transfers.ts";
import { noteCutOff } from "./cut-off.ts";
import { settleRow, type TransferOutcome } from "./rows.ts";

/** Starts the transfer that a row stands for, and waits for its end. Never rejects. */
export const startTransfer = (row: TransferItem, policy?: ConflictPolicy): Promise<TransferOutcome> =>
  settleRow(row.id, follow(row, request(row, policy)));

/** Continues what is left of a row's transfer, and waits for its end. */
export const continueTransfer = (row: TransferItem): Promise<TransferCallResult> =>
  follow(row, window.zyravik.sftp.resume(row.sessionId, row.id, row.seenTarget));

function request(row: TransferItem, policy: ConflictPolicy | undefined): Promise<TransferCallResult> {
  const { sessionId, localPath, remotePath, id, direction, entryType, packed, seenTarget } = row;
  const { upload, download } = window.zyravik.sftp;
  return direction === "upload"
    ? upload(sessionId, localPath, remotePath, id, policy, seenTarget)
    : download(sessionId, remotePath, localPath, id, entryType === "directory", !!packed, policy, seenTarget);
}

async function follow(row: TransferItem, call: Promise<TransferCallResult>): Promise<TransferCallResult> {
  const result = await call;
  if (!result.ok && result.disconnected) noteCutOff(row);
  return result;
}
