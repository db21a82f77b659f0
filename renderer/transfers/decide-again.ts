import type {
  ConflictPolicy,
  FileVersion,
  RemotePathInfo,
  SeenTarget,
  TransferItem,
} from "../../bridge/records/transfers.ts";
import { t } from "../texts/index.ts";
import { type AnswersForAll, askConflict } from "./questions.ts";

export interface Decision {
  policy: ConflictPolicy;
  seenTarget: SeenTarget;
}

/** Some disks keep times only to two seconds, and servers to one. */
const TIME_TOLERANCE_S = 2;

/**
 * For a transfer that is continued or tried again, perhaps after hours. If something else lies at its target than what
 * the user has seen there, he decides again before it begins. Returns undefined if he closes the question. A folder that
 * he has decided about goes on with what is missing.
 */
export async function decideAgain(
  { direction, localPath, remotePath, sessionId, packed: isPacked = false, seenTarget: seen }: TransferItem,
  answersForAll?: AnswersForAll,
): Promise<Decision | undefined> {
  const [local, info] = await Promise.all([
    window.zyravik.system.fileInfo(localPath),
    window.zyravik.sftp.pathInfo(sessionId, remotePath),
  ]);
  if (direction === "upload" && !local) throw new Error(t("transferPanel.sourceMissing", { path: localPath }));
  const remote = versionOfRemote(info);
  const [target, source] = direction === "upload" ? [remote, local] : [local, remote];
  if (!target) return { policy: "overwrite", seenTarget: null };
  const seenTarget = { size: target.size, mtime: target.mtime };
  const isFolder = direction === "upload" ? local?.isDirectory : info.kind === "directory";
  if (isFolder && !isPacked && seen !== undefined) return { policy: "incremental", seenTarget };
  const isSeen = seen?.size === target.size && seen.mtime === target.mtime;
  // An earlier attempt may have arrived without an answer.
  const hasArrived = source?.size === target.size && Math.abs(source.mtime - target.mtime) <= TIME_TOLERANCE_S;
  if (!isFolder && (isSeen || hasArrived)) return { policy: "overwrite", seenTarget };
  const conflict = {
    sessionId,
    kind: direction,
    isDirectory: isFolder === true && !isPacked,
    isPacked,
    targetPath: direction === "upload" ? remotePath : localPath,
    ...(!isFolder && { changed: { target: seenTarget, source: source ?? undefined } }),
  };
  const policy = await inTurn(() => askConflict(conflict, answersForAll));
  return policy === "cancel" ? undefined : { policy, seenTarget };
}

let lastTurn: Promise<unknown> = Promise.resolve();

/** An answer may hold for the next question too, so that is asked only afterwards. */
function inTurn<Result>(ask: () => Promise<Result>): Promise<Result> {
  const turn = lastTurn.then(ask);
  lastTurn = turn.catch(() => {}); // The caller learns of it.
  return turn;
}

/** Null for a path that does not exist. */
export function versionOfRemote(info: RemotePathInfo): FileVersion | null {
  return "entry" in info ? { size: info.entry.size, mtime: info.entry.modifiedAt / 1000 } : null;
}
