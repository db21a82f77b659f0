/*
 * Keeps copies of the configuration files from before an update, and later tells the user if any
 * of them have disappeared. The two halves share only what is on disk: a directory for each
 * snapshot, named by its time, with a manifest of the files that were copied. A marker inside the
 * snapshot records that the user was told, so a newer snapshot can lead to a new warning.
 */
import { existsSync } from "node:fs";
import { copyFile, mkdir, readdir, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Desktop, MessageBoxOptions } from "../../desktop/types.ts";
import { CONFIGURATION_FILES } from "../store/configuration-files.ts";
import { languageIn } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readJsonObject } from "../utils/read-json.ts";

const SNAPSHOT_DIR_NAME = ".update-safety";
const KEEP_SNAPSHOTS = 2;

/** Backs up the configuration files before an update. */
export async function createConfigSnapshot(dataDir: string): Promise<void> {
  // A file that does not exist before the update stays out of the manifest, so it is not reported
  // as missing later.
  const present = CONFIGURATION_FILES.filter((name) => existsSync(path.join(dataDir, name)));
  if (present.length === 0) return;
  const at = Date.now();
  const dir = path.join(dataDir, SNAPSHOT_DIR_NAME, String(at));
  await mkdir(dir, { recursive: true, mode: 0o700 });
  const copies = await Promise.allSettled(
    present.map((name) => copyFile(path.join(dataDir, name), path.join(dir, name))),
  );
  // The results have the order of `present`, so the index links them. If the second of three
  // copies fails, the manifest names the first and third, and no warning promises a backup that
  // was not made.
  const files = present.filter((_name, index) => copies[index]?.status === "fulfilled");
  // An empty snapshot would be taken for the latest one, and hide the previous one.
  if (files.length === 0) return rm(dir, { recursive: true });
  // The manifest comes after the copies. A snapshot that was interrupted before this point has no
  // file list and causes no warning.
  await writeFile(path.join(dir, "manifest.json"), JSON.stringify({ at, files }));
  // The new snapshot counts too: of the times 300, 200 and 100, only 100 is deleted. A failed
  // deletion is ignored, and the next snapshot tries it again.
  const outdated = (await listSnapshots(dataDir)).slice(KEEP_SNAPSHOTS);
  await Promise.allSettled(outdated.map((snapshot) => rm(snapshot, { recursive: true })));
}

/** Newest first. */
async function listSnapshots(dataDir: string): Promise<string[]> {
  const root = path.join(dataDir, SNAPSHOT_DIR_NAME);
  const entries = await readdir(root, { withFileTypes: true }).catch(() => []);
  // The names are compared as numbers, because as text 999 would count as newer than 1000.
  return entries
    .filter((entry) => entry.isDirectory() && /^\d+$/.test(entry.name))
    .sort((one, other) => Number(other.name) - Number(one.name))
    .map(({ name }) => path.join(root, name));
}

/** Warns once if files of the latest snapshot are missing from the data directory. Never fails. */
export async function warnOfMissingConfiguration(dataDir: string, desktop: Pick<Desktop, "showMessageBox">) {
  try {
    const [snapshot] = await listSnapshots(dataDir);
    if (!snapshot || existsSync(path.join(snapshot, "reported"))) return;
    const files = readJsonObject(path.join(snapshot, "manifest.json"))?.files;
    if (!Array.isArray(files)) return;
    const missing = files.filter((name) => typeof name === "string" && !existsSync(path.join(dataDir, name)));
    if (missing.length === 0) return;
    // The settings may be among them.
    const isEnglish = [dataDir, snapshot].some((directory) => languageIn(directory) === "en-US");
    await desktop.showMessageBox(isEnglish ? missingBoxInEnglish(missing, snapshot) : missingBox(missing, snapshot));
    // The marker is written only after the box was shown, so if showing it fails, the next call
    // tries again.
    await writeFile(path.join(snapshot, "reported"), String(Date.now()));
  } catch (error) {
    debugLog("update", `配置对账失败：${messageOf(error)}`);
  }
}

const missingBox = (missing: string[], snapshot: string): MessageBoxOptions => ({
  type: "warning",
  title: "部分配置在更新后不见了",
  message: `检测到 ${missing.length} 个配置文件缺失`,
  detail: [
    `缺少：${missing.join("、")}`,
    `升级前的备份仍在：\n${snapshot}`,
    "可以把该目录里的文件复制回数据目录，然后重启应用。",
  ].join("\n\n"),
  buttons: ["好"],
});

const missingBoxInEnglish = (missing: string[], snapshot: string): MessageBoxOptions => ({
  type: "warning",
  title: "Configuration Missing After Update",
  message: `Missing configuration files: ${missing.length}`,
  detail: [
    missing.join(", "),
    `The backup from before the update is still there:\n${snapshot}`,
    "Copy its files back to the data directory, and restart the application.",
  ].join("\n\n"),
  buttons: ["OK"],
});
