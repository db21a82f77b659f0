import { kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { DeleteResult } from "../../bridge/records/transfers.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { sshManager } from "../ssh/manager.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { mapDirectoryEntries } from "./entries.ts";
import { runRemoteCommand, TREE_COMMAND_TIMEOUT_MS } from "./remote-command.ts";

const MAX_REMOVALS = 8;

/** Deletes every path that can be deleted: with one command for many, or one after another over SFTP. */
export async function deletePaths(sessionId: string, paths: string[], isFast = false): Promise<DeleteResult> {
  const result: DeleteResult = { succeeded: [], failed: [] };
  const fail = (path: string, error: unknown) =>
    result.failed.push({ path, error: textForUser(error), kind: kindOf(error) });
  const attempt = async (path: string, remove: (sessionId: string, path: string) => Promise<unknown>) => {
    try {
      await remove(sessionId, path);
      result.succeeded.push(path);
    } catch (error) {
      fail(path, error);
    }
  };
  // A name that is not UTF-8 is listed with U+FFFD. `rm -f` would find nothing under it and report success.
  const isUnknown = (path: string) => path.includes("\uFFFD");
  const known = isFast ? paths.filter((path) => !isUnknown(path)) : [];
  for (const group of inCommands(known)) {
    try {
      const reasons = await deleteByCommand(sessionId, group);
      for (const [index, path] of group.entries()) {
        const reason = reasons.get(index);
        if (reason === undefined) result.succeeded.push(path);
        else fail(path, new Error(reason));
      }
    } catch (error) {
      for (const path of group) fail(path, error);
    }
  }
  for (const path of paths) if (!isFast || isUnknown(path)) await attempt(path, deleteRemotePath);
  return result;
}

/** A server takes 128 KiB as one command. */
const MAX_COMMAND_LENGTH = 60_000;

function inCommands(paths: string[]): string[][] {
  const groups: string[][] = [];
  let length = Number.POSITIVE_INFINITY;
  for (const path of paths) {
    const added = Buffer.byteLength(shellQuote(path)) + 1;
    length += added;
    if (length <= MAX_COMMAND_LENGTH) groups.at(-1)?.push(path);
    else {
      groups.push([path]);
      length = added;
    }
  }
  return groups;
}

/** Only when something could not be deleted is each path that may be left tried alone, for its own reason. */
const DELETE_SCRIPT = `
rm -rf -- "$@" 2>/dev/null && exit
index=0
for path; do
  if [ -e "$path" ] || [ -L "$path" ] || [ ! -x "\${path%/*}/" ]; then
    reason=$(rm -rf -- "$path" 2>&1) || printf '%s %s\\0' "$index" "$reason"
  fi
  index=$((index + 1))
done
`;

/** Gives the reasons of those that could not be deleted, by their place in the list. */
async function deleteByCommand(sessionId: string, paths: string[]): Promise<Map<number, string>> {
  const command = `sh -c ${shellQuote(DELETE_SCRIPT)} sh ${paths.map(shellQuote).join(" ")}`;
  const output = await runRemoteCommand(sessionId, command, TREE_COMMAND_TIMEOUT_MS);
  const failures = output.split("\0").slice(0, -1);
  return new Map(
    failures.map((failure) => {
      const [index = ""] = failure.split(" ", 1);
      return [Number(index), failure.slice(index.length + 1)];
    }),
  );
}

/** Removes a file, a link, or a directory with all it holds, over SFTP. Fails on the first failure. */
export async function deleteRemotePath(sessionId: string, path: string): Promise<void> {
  if (!(await sshManager.sftpLstat(sessionId, path)).isDirectory) return sshManager.sftpUnlink(sessionId, path);
  const entries = mapDirectoryEntries(path, await sshManager.sftpList(sessionId, path));
  await forEachConcurrently(entries, MAX_REMOVALS, (entry) =>
    (entry.type === "directory" ? deleteRemotePath : sshManager.sftpUnlink)(sessionId, entry.path),
  );
  await sshManager.sftpRmdir(sessionId, path);
}
