import path from "node:path";
import { quotePath, runRemoteCommand } from "../../sftp/remote-command.ts";
import { defineRepair, type Repair } from "../../sftp/repairs.ts";
import { isManagedName, stagingPrefixOf } from "../../sftp/staging.ts";
import { LONG_COMMAND_TIMEOUT_MS } from "../../ssh/commands.ts";
import { readdir, unlink } from "../../utils/drive-files.ts";
import type { TransferSpec } from "../transfer-job.ts";

/** The staging files of a folder job have names that begin with this id. */
export const filesIdOf = (jobId: string): string => `${jobId}:stream:`;

interface StagedFiles extends Record<string, string> {
  directory: string;
  prefix: string;
}

/** Removes the staging files of a folder job, of which the program has no list after it was killed. */
export function unfinishedFiles(spec: TransferSpec): Repair {
  const prefix = stagingPrefixOf(filesIdOf(spec.id));
  return spec.direction === "upload"
    ? remoteFiles(spec, { directory: spec.remotePath, prefix })
    : localFiles(spec, { directory: spec.localPath, prefix });
}

const remoteFiles = defineRepair("remove-remote-files", async (sessionId, { directory, prefix }: StagedFiles) => {
  assertPrefix(prefix);
  const names = `${prefix}*.part`;
  // Where the user may not create files, they were staged in his home directory.
  const command = `rm -f ./${names}; find ${quotePath(`${directory}/`)} -name '${names}' -type f -exec rm -f {} +`;
  await runRemoteCommand(sessionId, command, LONG_COMMAND_TIMEOUT_MS);
});

const localFiles = defineRepair("remove-local-files", (_sessionId, { directory, prefix }: StagedFiles) => {
  assertPrefix(prefix);
  return removeLocalFiles(directory, prefix);
});

async function removeLocalFiles(directory: string, prefix: string): Promise<void> {
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const localPath = path.join(directory, entry.name);
    if (entry.isDirectory()) await removeLocalFiles(localPath, prefix);
    else if (entry.name.startsWith(prefix) && isManagedName(entry.name)) await unlink(localPath);
  }
}

/** A safeguard, since the prefix may come from a stored record. */
function assertPrefix(prefix: string): void {
  if (!/^\.zyravik-[\w-]+$/.test(prefix)) throw new Error(`Refuse to remove ${prefix}*`);
}
