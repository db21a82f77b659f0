import { lstat, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog } from "../utils/logs.ts";

const UPDATE_ARTIFACT_PATTERN = /^(zyravik-update-[0-9a-f-]+\.(zip|json)|zyravik-new-[0-9a-f-]+)$/i;
const UPDATE_PACKAGE_MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;

/** Holds downloaded packages and the installer's working files. */
export const getUpdateDir = (): string => path.join(getStoreDir(), ".updates");

/** Removes the files of earlier updates, and returns the number of removed entries. Never fails. */
export async function cleanUpdateDir(sparedName: string): Promise<number> {
  const folder = getUpdateDir();
  let count = 0;
  for (const name of await readdir(folder).catch(() => [])) {
    if (name === sparedName || !UPDATE_ARTIFACT_PATTERN.test(name)) continue;
    try {
      const { mtimeMs } = await lstat(path.join(folder, name));
      if (Date.now() - mtimeMs <= UPDATE_PACKAGE_MAX_AGE_MS) continue;
      await rm(path.join(folder, name), { recursive: true });
      count++;
    } catch {
      // The next check tries again.
    }
  }
  if (count > 0) debugLog("updater", `已清理 ${count} 个陈旧更新包`);
  return count;
}
