import { kindOf } from "../../bridge/error-kinds.ts";
import type { DeleteResult } from "../../bridge/records/transfers.ts";
import { shellQuote } from "../../bridge/shell-quote.ts";
import { sshManager } from "../ssh/manager.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { messageOf } from "../utils/logs.ts";
import { mapDirectoryEntries } from "./entries.ts";
import { runRemoteCommand, TREE_COMMAND_TIMEOUT_MS } from "./remote-command.ts";

const MAX_REMOVALS = 8;

/** Deletes one path after another; a failure does not stop the rest. */
export async function deletePaths(sessionId: string, paths: string[], isFast = false): Promise<DeleteResult> {
  const result: DeleteResult = { succeeded: [], failed: [] };
  for (const path of paths) {
    try {
      await (isFast ? deleteByCommand : deleteRemotePath)(sessionId, path);
      result.succeeded.push(path);
    } catch (error) {
      result.failed.push({ path, error: messageOf(error), kind: kindOf(error) });
    }
  }
  return result;
}

async function deleteByCommand(sessionId: string, path: string): Promise<void> {
  // A name that is not UTF-8 is listed with U+FFFD. `rm -f` would find nothing under it and report success.
  if (path.includes("\uFFFD")) await sshManager.sftpLstat(sessionId, path);
  await runRemoteCommand(sessionId, `rm -rf -- ${shellQuote(path)}`, TREE_COMMAND_TIMEOUT_MS);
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
