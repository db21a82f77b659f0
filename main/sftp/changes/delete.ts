import { randomUUID } from "node:crypto";
import path from "node:path/posix";
import { coreFailure, errorOfKind, kindOf, textForUser } from "../../../bridge/error-kinds.ts";
import { MAX_REMOTE_PATH_LENGTH } from "../../../bridge/limits.ts";
import type { PathsResult, RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { shellQuote } from "../../../bridge/shell-quote.ts";
import { sshManager } from "../../ssh/manager.ts";
import type { SftpListEntry } from "../../ssh/protocol.ts";
import { sessionScope } from "../../ssh/scopes.ts";
import { changeConcurrently, forEachConcurrently } from "../../utils/concurrently.ts";
import { mapDirectoryEntries } from "../entries.ts";
import { failureFor, inCommands, reasonsIn } from "../many-paths.ts";
import { requireRemotePathInfo } from "../path-info.ts";
import { outputOf, quotePath } from "../remote-command.ts";
import { stagingName } from "../staging.ts";
import { Mark, runMarked } from "./mark.ts";
import { asFormat, OTHER_FILES_EXIT_CODE, SHELL_FUNCTIONS } from "./shell-functions.ts";
import { untilUnused } from "./uses.ts";

const MAX_REMOVALS = 8;

export const isMounted = (mount: string) => coreFailure("其中挂载了另一个磁盘，未删除: {}", { values: [mount] });
const isChanged = (file: string) => coreFailure("其间有变化，未删除: {}", { values: [file] });

/** The abort controllers of the running deletions, by session id. */
const running = new Map<string, Set<AbortController>>();

/** Files that are already deleted stay deleted; the rest of each deletion fails as cancelled. */
export function cancelDeletions(sessionId: string): void {
  for (const stop of running.get(sessionId) ?? []) stop.abort(errorOfKind("cancelled", "Deletion cancelled"));
}

/**
 * Deletes every path that can be deleted: many at a time with a shell command if `isFast`, and else one by one over
 * SFTP.
 */
export async function deletePaths(sessionId: string, paths: string[], isFast = true): Promise<PathsResult> {
  const stop = new AbortController();
  const deletions = running.get(sessionId) ?? new Set();
  running.set(sessionId, deletions.add(stop));
  try {
    return await deleteAll(sessionId, paths, isFast, stop.signal);
  } finally {
    deletions.delete(stop);
    if (deletions.size === 0) running.delete(sessionId);
  }
}

/** What a search has found may lie inside a folder that is deleted too. It goes with that, if that goes. */
async function deleteAll(sessionId: string, paths: string[], isFast: boolean, signal: AbortSignal) {
  const chosen = new Set(paths);
  const { inner = [], outer = [] } = Object.groupBy(paths, (it) => (isInsideAny(it, chosen) ? "inner" : "outer"));
  const result = await deleteSeparate(sessionId, outer, isFast, signal);
  if (inner.length === 0) return result;
  const deleted = new Set(result.succeeded);
  const { gone = [], left = [] } = Object.groupBy(inner, (it) => (isInsideAny(it, deleted) ? "gone" : "left"));
  add(result, { succeeded: gone, failed: [] });
  const rest = await deleteAll(sessionId, left, isFast, signal);
  // Also a folder that cannot be deleted as a whole has lost what can be deleted.
  const { lost = [], failed = [] } = Object.groupBy(rest.failed, ({ kind }) =>
    kind === "not-found" ? "lost" : "failed",
  );
  add(result, { succeeded: [...rest.succeeded, ...lost.map((it) => it.path)], failed });
  return result;
}

function isInsideAny(entry: string, folders: ReadonlySet<string>): boolean {
  const parent = path.dirname(entry);
  return parent !== entry && (folders.has(parent) || isInsideAny(parent, folders));
}

/** None of the paths may lie inside another. */
async function deleteSeparate(
  sessionId: string,
  paths: string[],
  isFast: boolean,
  signal: AbortSignal,
): Promise<PathsResult> {
  const result: PathsResult = { succeeded: [], failed: [] };
  const free: string[] = [];
  await Promise.all(
    paths.map((it) =>
      untilUnused(sessionId, it).then(
        () => free.push(it),
        (error) => result.failed.push(failureFor(it, error)),
      ),
    ),
  );
  // Names that are not valid UTF-8 are listed with U+FFFD, and no command would find them.
  const isKnown = (it: string) => isFast && !it.includes("\uFFFD");
  for (const group of inCommands(free.filter(isKnown))) {
    add(result, await deleteByCommand(sessionId, group, signal));
  }
  const others = free.filter((it) => !isKnown(it));
  add(result, await deleteOverSftp(sessionId, others, signal));
  return result;
}

function add(result: PathsResult, { succeeded, failed }: PathsResult): void {
  result.succeeded.push(...succeeded);
  result.failed.push(...failed);
}

/*
 * $1 is the name of the marks, one beside each path that follows. What has changed later than they were set is kept,
 * with the folders that hold it.
 */
const DELETE_SCRIPT = `${SHELL_FUNCTIONS}
name="$1"; shift
beside=/none
for path; do
  [ "\${path%/*}" = "$beside" ] || find_mark "\${path%/*}"
  beside="\${path%/*}"
done
remove() {
  for path; do
    if holds_mount "$path"; then printf ${asFormat(isMounted)} "$mount"; return 2; fi
  done
  find "$@" -depth ! -type d ! $is_newer "$mark" -exec rm -f {} +
  find "$@" -depth -type d -exec rmdir {} +
  for path; do ! exists "$path" || return 1; done
}
if ! remove "$@" >/dev/null 2>&1; then
  index=0
  for path; do
    reason=$(! exists "$path" || remove "$path" 2>&1)
    code=$?
    if [ $code != 0 ]; then
      [ $code = 2 ] || later=$(find "$path" ! -type d $is_newer "$mark" 2>/dev/null | head -n 1)
      [ -z "$later" ] || reason=$(printf ${asFormat(isChanged)} "$later")
      later=
      printf '%s %s\\0' "$index" "$reason"
    fi
    index=$((index + 1))
  done
fi
beside=/none
for path; do
  [ "\${path%/*}" = "$beside" ] || rm -f "\${path%/*}/$name"
  beside="\${path%/*}"
done
`;

/** The sessions whose shell is missing, or sees other files than SFTP. */
const withoutShell = new Set<string>();

async function deleteByCommand(sessionId: string, paths: string[], signal: AbortSignal): Promise<PathsResult> {
  if (withoutShell.has(sessionId)) return deleteOverSftp(sessionId, paths, signal);
  const byFolder = Map.groupBy(paths, (it) => path.dirname(it));
  const mark = new Mark(sessionId, [...byFolder.keys()]);
  try {
    const result = await deleteMarked(sessionId, paths, mark, signal);
    if (result) return result;
  } catch (error) {
    const refusal = await mark.isSet.then(
      () => undefined,
      (reason) => kindOf(reason) ?? "failure",
    );
    if (refusal && byFolder.size > 1) {
      const result: PathsResult = { succeeded: [], failed: [] };
      for (const group of byFolder.values()) add(result, await deleteByCommand(sessionId, group, signal));
      return result;
    }
    // The disk may be full. But where the user may create nothing, he may not delete either: a folder would only lose
    // what it holds.
    const isPossible = refusal ? refusal === "failure" : kindOf(error) === "unsupported";
    if (!isPossible || signal.aborted) return { succeeded: [], failed: paths.map((it) => failureFor(it, error)) };
    if (!refusal) giveUpShell(sessionId);
  } finally {
    await mark.remove();
  }
  return deleteOverSftp(sessionId, paths, signal);
}

/** Returns undefined if the shell sees other files than SFTP. */
async function deleteMarked(
  sessionId: string,
  paths: string[],
  mark: Pick<Mark, "name" | "isSet" | "forget">,
  signal: AbortSignal,
): Promise<PathsResult | undefined> {
  const command = `sh -c ${shellQuote(DELETE_SCRIPT)} sh ${[mark.name, ...paths.map(quotePath)].join(" ")}`;
  const result = await runMarked(sessionId, command, mark, signal);
  if (result.code === OTHER_FILES_EXIT_CODE) {
    giveUpShell(sessionId);
    return undefined;
  }
  const reasons = reasonsIn(outputOf(result));
  mark.forget();
  return {
    succeeded: paths.filter((_, index) => !reasons.has(index)),
    failed: [...reasons].map(([index, error]) => ({ path: paths[index] ?? "", error })),
  };
}

/**
 * Deletes what was set aside, except for what has changed since a mark was set beside it. The mark is used up. Returns
 * the reason if something is left.
 */
export async function deleteUnchanged(
  sessionId: string,
  backup: string,
  markName: string,
): Promise<string | undefined> {
  const mark = { name: markName, isSet: Promise.resolve(), forget: () => {} };
  const { signal } = new AbortController();
  const byCommand = withoutShell.has(sessionId)
    ? undefined
    : await deleteMarked(sessionId, [backup], mark, signal).catch((error) => {
        if (kindOf(error) !== "unsupported") throw error;
      });
  const markPath = path.join(path.dirname(backup), markName);
  // Without its mark, nobody knows what the user has seen of it.
  if (!byCommand && (await requireRemotePathInfo(sessionId, markPath)).kind === "missing") {
    return textForUser(isChanged(backup));
  }
  const { failed } = byCommand ?? (await deleteOverSftp(sessionId, [backup], signal));
  if (!byCommand) await sshManager.sftpUnlink(sessionId, markPath);
  return failed[0]?.error;
}

function giveUpShell(sessionId: string): void {
  withoutShell.add(sessionId);
  sessionScope(sessionId).defer(() => withoutShell.delete(sessionId));
}

async function deleteOverSftp(sessionId: string, paths: string[], signal: AbortSignal): Promise<PathsResult> {
  const failures = new Map<string, unknown>();
  await forEachConcurrently(paths, MAX_REMOVALS, async (it) => {
    try {
      signal.throwIfAborted();
      await deleteRemotePath(sessionId, it, signal);
    } catch (error) {
      failures.set(it, error);
    }
  });
  return {
    succeeded: paths.filter((it) => !failures.has(it)),
    failed: paths.filter((it) => failures.has(it)).map((it) => failureFor(it, failures.get(it))),
  };
}

/** How many entries of a directory are listed and removed before more of them are listed. */
const ENTRIES_AT_A_TIME = 1000;

/** Removes a file, a link, or a directory with all its contents over SFTP. Stops at the first failure. */
async function deleteRemotePath(sessionId: string, target: string, signal: AbortSignal): Promise<void> {
  const { isDirectory } = await sshManager.sftpLstat(sessionId, target);
  await (isDirectory
    ? new TreeRemoval(sessionId, signal).removeDirectory(target)
    : sshManager.sftpUnlink(sessionId, target));
}

const SFTP_FAILURE = 4;

/**
 * SFTP does not tell where a disk is mounted. But the attempt to move a directory into itself, which never succeeds,
 * fails in another way if that would lead to another disk.
 */
export async function isMountPoint(sessionId: string, directory: string): Promise<boolean> {
  const isMovedToOtherDisk = (it: string) =>
    sshManager.sftpRename(sessionId, it, path.join(it, stagingName("probe"))).then(
      () => false,
      ({ code }) => code === SFTP_FAILURE,
    );
  if (!(await isMovedToOtherDisk(directory))) return false;
  // Some servers give every failure the same status. So this has to differ for a directory that is no mount point.
  const staging = path.join(directory, stagingName("probe"));
  try {
    await sshManager.sftpMkdir(sessionId, staging);
  } catch {
    return false; // Then nothing in it can be deleted either.
  }
  const isSameForAll = await isMovedToOtherDisk(staging);
  await sshManager.sftpRmdir(sessionId, staging);
  return !isSameForAll;
}

/**
 * Removes a directory tree. A hostile server can make it endlessly deep or wide, so it is never held in memory as a
 * whole.
 */
class TreeRemoval {
  readonly #sessionId: string;
  readonly #signal: AbortSignal;
  /**
   * The number of directories whose entries are being removed in parallel. It is limited; in all further directories,
   * entries are removed one by one.
   */
  #parallelDirectories = 0;

  constructor(sessionId: string, signal: AbortSignal) {
    this.#sessionId = sessionId;
    this.#signal = signal;
  }

  async removeDirectory(directory: string): Promise<void> {
    // The directories of a hostile server can be nested without end.
    if (directory.length > MAX_REMOTE_PATH_LENGTH)
      throw coreFailure("文件夹嵌套过深: {}", { values: [`${directory.slice(0, 100)}…`] });
    const checking = isMountPoint(this.#sessionId, directory);
    for (let isWhole = false; !isWhole; ) {
      this.#signal.throwIfAborted();
      const [listed, isOtherDisk] = await Promise.all([listSome(this.#sessionId, directory), checking]);
      if (isOtherDisk) throw isMounted(directory);
      isWhole = listed.isWhole;
      await this.#removeEntries(listed.entries);
    }
    await sshManager.sftpRmdir(this.#sessionId, directory);
  }

  async #removeEntries(entries: RemoteFileEntry[]): Promise<void> {
    const isParallel = this.#parallelDirectories < MAX_REMOVALS;
    if (isParallel) this.#parallelDirectories += 1;
    try {
      await changeConcurrently(entries, isParallel ? MAX_REMOVALS : 1, async ({ type, path: entry }) => {
        this.#signal.throwIfAborted();
        await (type === "directory" ? this.removeDirectory(entry) : sshManager.sftpUnlink(this.#sessionId, entry));
      });
    } finally {
      if (isParallel) this.#parallelDirectories -= 1;
    }
  }
}

/** Lists the first entries of a directory, or all of them if there are few. */
async function listSome(
  sessionId: string,
  directory: string,
): Promise<{ entries: RemoteFileEntry[]; isWhole: boolean }> {
  const listed: SftpListEntry[][] = [];
  let count = 0;
  const streamId = randomUUID();
  const isWhole = await sshManager
    .sftpListStream(sessionId, directory, streamId, (batch) => {
      listed.push(batch);
      count += batch.length;
      if (count >= ENTRIES_AT_A_TIME) sshManager.cancelSftpListStream(sessionId, streamId);
    })
    .then(
      () => true,
      (error) => (kindOf(error) === "cancelled" ? false : Promise.reject(error)),
    );
  return { entries: mapDirectoryEntries(directory, listed.flat()), isWhole };
}
