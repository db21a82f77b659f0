import path from "node:path";
import { stagingName } from "../../sftp/staging.ts";
import { sshManager } from "../../ssh/manager.ts";
import { lstat, unlink, writeFile } from "../../utils/drive-files.ts";
import { unlessMissing } from "../../utils/unless-missing.ts";
import type { TransferSpec } from "../transfer-job.ts";

const IGNORES_CASE = process.platform === "win32" || process.platform === "darwin";

/** Returns the same key for two absolute paths that are the same file for the local file system. */
export const pathKey = (localPath: string, ignoresCase = IGNORES_CASE): string =>
  ignoresCase ? localPath.normalize().toLowerCase() : localPath;

/** Whether the directory's file system ignores case. Drives may differ in this from what is usual on the system. */
export async function ignoresCase(directory: string): Promise<boolean> {
  if (IGNORES_CASE) return true;
  const probe = stagingName("case");
  try {
    await writeFile(path.join(directory, probe), "");
  } catch {
    return false; // No file can be created there, so this cannot be tested.
  }
  try {
    return (await unlessMissing(lstat(path.join(directory, probe.toUpperCase())))) !== undefined;
  } finally {
    await unlink(path.join(directory, probe));
  }
}

/** Does the same for a directory on a server. */
export async function ignoresCaseOnServer({ sessionId, remotePath }: TransferSpec): Promise<boolean> {
  const probe = stagingName("case");
  try {
    await sshManager.sftpMkdir(sessionId, `${remotePath}/${probe}`);
  } catch {
    return false; // No directory can be created there, so this cannot be tested.
  }
  try {
    const found = await unlessMissing(sshManager.sftpStat(sessionId, `${remotePath}/${probe.toUpperCase()}`));
    return found !== undefined;
  } finally {
    await sshManager.sftpRmdir(sessionId, `${remotePath}/${probe}`);
  }
}

/** Returns the absolute paths that are the same file as an earlier one. */
export function findPathCollisions(paths: string[], ignoresCase: boolean): string[] {
  const seen = new Set<string>();
  const collisions = new Set<string>();
  for (const path of paths) {
    const key = pathKey(path, ignoresCase);
    if (seen.has(key)) collisions.add(path);
    seen.add(key);
  }
  return [...collisions];
}
