import type {
  ConflictPolicy,
  FileVersion,
  RemotePathInfo,
  SeenTarget,
  TransferCallResult,
  TransferItem,
} from "../../bridge/records/transfers.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { noteCutOff } from "./cut-off.ts";
import { flushTransferProgress } from "./progress-feed.ts";
import { type AnswersForAll, askConflict } from "./questions.ts";
import { settleRow, type TransferOutcome } from "./rows.ts";

/** Starts the transfer that a row stands for, and waits for its end. Never rejects. */
export const startTransfer = (
  row: TransferItem,
  policy?: ConflictPolicy,
  answersForAll?: AnswersForAll,
): Promise<TransferOutcome> =>
  settleRow(row.id, untilDecided(row, request(row, policy, row.seenTarget), answersForAll));

/** Continues what is left of a row's transfer, and waits for its end. */
export const continueTransfer = (row: TransferItem, answersForAll?: AnswersForAll): Promise<TransferCallResult> =>
  untilDecided(row, window.zyravik.sftp.resume(row.sessionId, row.id), answersForAll);

function request(row: TransferItem, policy: ConflictPolicy | undefined, seen: SeenTarget | undefined) {
  const { sessionId, localPath, remotePath, id, direction, entryType, packed } = row;
  const { upload, download } = window.zyravik.sftp;
  return direction === "upload"
    ? upload(sessionId, localPath, remotePath, id, policy, seen)
    : download(sessionId, remotePath, localPath, id, entryType === "directory", !!packed, policy, seen);
}

/** Asks the user again each time that the target has changed since he saw it. */
async function untilDecided(
  row: TransferItem,
  call: Promise<TransferCallResult>,
  answersForAll: AnswersForAll | undefined,
): Promise<TransferCallResult> {
  const result = await call;
  flushTransferProgress();
  const { findTransfer, removeTransfer } = useSftpStore.getState();
  if (!result.ok && result.disconnected) noteCutOff(row);
  // Without a row, the transfer has moved to another window with its tab.
  if (result.ok || !result.targetChanged || !findTransfer(row.id)) return result;
  const decision = await inTurn(() => askAgain(row, answersForAll));
  if (!decision) return result; // The row still offers to continue.
  const { policy, seen } = decision;
  if (policy === "skip") {
    removeTransfer(row.id);
    return { ok: false, cancelled: true };
  }
  const canResume = findTransfer(row.id)?.canResume;
  const next = canResume ? window.zyravik.sftp.resume(row.sessionId, row.id, seen) : request(row, policy, seen);
  return untilDecided(row, next, answersForAll);
}

let lastTurn: Promise<unknown> = Promise.resolve();

/** An answer may hold for the next question too, so that is asked only afterwards. */
function inTurn<Result>(ask: () => Promise<Result>): Promise<Result> {
  const turn = lastTurn.then(ask);
  lastTurn = turn.catch(() => {}); // The caller learns of it.
  return turn;
}

async function askAgain(
  { id, direction, localPath, remotePath, sessionId }: TransferItem,
  answersForAll: AnswersForAll | undefined,
): Promise<{ policy: ConflictPolicy; seen: SeenTarget } | undefined> {
  const [local, remote] = await Promise.all([
    window.zyravik.system.fileInfo(localPath),
    window.zyravik.sftp.pathInfo(sessionId, remotePath).then(versionOfRemote),
  ]);
  const [target, source] = direction === "upload" ? [remote, local] : [local, remote];
  if (!target) return { policy: "overwrite", seen: null };
  const { entryType, packed: isPacked = false } = useSftpStore.getState().findTransfer(id) ?? {};
  const conflict = {
    sessionId,
    kind: direction,
    isDirectory: entryType === "directory" && !isPacked,
    isPacked,
    targetPath: direction === "upload" ? remotePath : localPath,
    ...(entryType !== "directory" && { changed: { target, source: source ?? undefined } }),
  };
  const policy = await askConflict(conflict, answersForAll);
  return policy === "cancel" ? undefined : { policy, seen: { size: target.size, mtime: target.mtime } };
}

/** Null for a path that does not exist. */
export function versionOfRemote(info: RemotePathInfo): FileVersion | null {
  return "entry" in info ? { size: info.entry.size, mtime: info.entry.modifiedAt / 1000 } : null;
}
