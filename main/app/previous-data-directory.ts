import fs from "node:fs";
import path from "node:path";
import { PORTABLE_PREFIX } from "../../bridge/stored-secrets.ts";
import { installation } from "../../desktop/installation.ts";
import type { Desktop } from "../../desktop/types.ts";
import { isConfigurationFile } from "../store/configuration-files.ts";
import { getStoreDir, listStoreDirCandidates } from "../utils/data-directory.ts";
import { type Language, languageIn } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { developmentVariable, USER_DATA_DIR } from "../utils/places.ts";
import { keepCopy } from "../utils/set-aside.ts";

const MARKER_NAME = "store-dir-marker.json";
const VAULT_FILE = "credential-vault.json";
export const storeDirMarkerPath = (): string => path.join(USER_DATA_DIR, MARKER_NAME);

const TEXTS = {
  "zh-CN": {
    writeProtected: (from: string, to: string) => ({
      title: "数据目录受写保护",
      message: "程序旁边的数据目录受写保护，本次将使用这台电脑上的目录",
      detail:
        `受写保护的目录：\n${from}\n\n这台电脑上的目录：\n${to}\n\n` +
        "是否把配置（连接、设置、配色、快捷命令）复制过来？\n之后的更改只保存在这台电脑上。",
      buttons: ["复制过来", "暂不处理"],
    }),
    question: (from: string, to: string) => ({
      title: "发现你在旧位置的数据",
      message: "当前数据目录是空的，但上次使用的目录里有你的配置",
      detail:
        `旧位置：\n${from}\n\n当前位置：\n${to}\n\n` +
        "是否把旧位置的配置（连接、设置、配色、快捷命令）复制过来？\n只复制，不会删除或改动旧位置里的文件。",
      buttons: ["复制过来", "暂不处理"],
    }),
    result: (count: number) => ({ title: "导入完成", message: `已复制 ${count} 个配置文件`, buttons: ["好"] }),
    copied: "已复制：",
    nothing: "没有可复制的文件",
    skipped: "已跳过（当前位置已有同名文件，未覆盖）：",
  },
  "en-US": {
    writeProtected: (from: string, to: string) => ({
      title: "Data Directory Is Write-Protected",
      message: "The data directory beside the program is write-protected, so one on this computer is used",
      detail:
        `Write-protected directory:\n${from}\n\nDirectory on this computer:\n${to}\n\n` +
        "Copy the connections, settings, colour schemes and quick commands?\nLater changes are kept on this computer only.",
      buttons: ["Copy", "Not Now"],
    }),
    question: (from: string, to: string) => ({
      title: "Data Found in the Former Place",
      message: "The data directory is empty, but the one used last holds your configuration",
      detail:
        `Former directory:\n${from}\n\nCurrent directory:\n${to}\n\n` +
        "Copy the connections, settings, colour schemes and quick commands?\nThe files in the former directory stay " +
        "as they are.",
      buttons: ["Copy", "Not Now"],
    }),
    result: (count: number) => ({
      title: "Import Finished",
      message: `Configuration files copied: ${count}`,
      buttons: ["OK"],
    }),
    copied: "Copied:",
    nothing: "There was nothing to copy",
    skipped: "Skipped, since files of the same name are there already:",
  },
} satisfies Record<Language, object>;

interface StoreDirMarker {
  dir: string;
  at: number;
}

export interface ConfigImportResult {
  imported: string[];
  skipped: string[];
}

const readJson = (file: string): unknown => {
  try {
    return JSON.parse(fs.readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
};

const listDirectory = (dir: string): string[] => {
  try {
    return fs.readdirSync(dir);
  } catch {
    return [];
  }
};

/** The data directory of the last start. */
function readStoreDirMarker(): StoreDirMarker | undefined {
  const marker = readJson(storeDirMarkerPath()) as StoreDirMarker | null | undefined;
  return typeof marker?.dir === "string" && marker.dir !== "" ? marker : undefined;
}

function writeStoreDirMarker(dir: string): void {
  fs.mkdirSync(USER_DATA_DIR, { recursive: true, mode: 0o700 });
  fs.writeFileSync(storeDirMarkerPath(), JSON.stringify({ dir: path.resolve(dir), at: Date.now() }));
}

const hasUserData = (dir: string): boolean => listDirectory(dir).some(isConfigurationFile);

export function hasExistingConnections(dir: string): boolean {
  const content = readJson(path.join(dir, "connections.json"));
  if (typeof content !== "object" || content === null) return false;
  if (Array.isArray(content)) return content.length > 0;
  const { servers, connections, ...others } = content as Record<string, unknown>;
  const collections = [servers, connections].filter((value) => typeof value === "object" && value !== null);
  if (collections.length === 0) return Object.keys(others).length > 0;
  return collections.some((collection) => Object.keys(collection as object).length > 0);
}

const isSamePlace = (one: string, other: string) => path.resolve(one) === path.resolve(other);

/** The directory that would be used if it could be written. */
const preferredDir = () => listStoreDirCandidates()[0].dir;

/**
 * Returns a directory to copy the configuration from, if the current one is new and holds no connections. That is the
 * preferred directory if it is write-protected, or else the one that was used before.
 */
export function findPreviousStoreDirWithData(currentDir: string): string | undefined {
  const previous = readStoreDirMarker()?.dir;
  if (previous && isSamePlace(previous, currentDir)) return undefined;
  if (hasExistingConnections(currentDir)) return undefined;
  return [preferredDir(), previous].find((dir) => dir && !isSamePlace(dir, currentDir) && hasUserData(dir));
}

/** Copies the configuration files, except those that the target already has. */
function importConfigFromDir(fromDir: string, toDir: string): ConfigImportResult {
  const result: ConfigImportResult = { imported: [], skipped: [] };
  const present = new Set(listDirectory(toDir));
  fs.mkdirSync(toDir, { recursive: true, mode: 0o700 });
  if (present.has(VAULT_FILE) && !holdsSecrets(toDir) && fs.existsSync(path.join(fromDir, VAULT_FILE))) {
    // This vault was created by an earlier start and does not protect any secrets yet. It is replaced, because it could
    // not decrypt the copied ones.
    keepCopy(path.join(toDir, VAULT_FILE), "replaced");
    present.delete(VAULT_FILE);
  }
  for (const name of listDirectory(fromDir).filter(isConfigurationFile)) {
    const isCopied = !present.has(name) && copyWhole(path.join(fromDir, name), path.join(toDir, name));
    result[isCopied ? "imported" : "skipped"].push(name);
  }
  return result;
}

const holdsSecrets = (dir: string): boolean =>
  listDirectory(dir)
    .filter(isConfigurationFile)
    .some((name) => fs.readFileSync(path.join(dir, name), "utf8").includes(PORTABLE_PREFIX));

function copyWhole(from: string, to: string): boolean {
  const unfinished = `${to}.importing`;
  try {
    fs.copyFileSync(from, unfinished);
    fs.renameSync(unfinished, to);
    return true;
  } catch {
    fs.rmSync(unfinished, { force: true });
    return false;
  }
}

export const isStoreDirChangeCheckEnabled = (): boolean =>
  installation.isInstalled || developmentVariable("ZYRAVIK_FORCE_STORE_DIR_CHECK") === "1";

/**
 * Offers to copy the configuration if the data directory has changed since the last start. Call this before the first
 * store is opened: a store writes its defaults to a file, which would then look like the user's own.
 */
export async function offerPreviousConfiguration(desktop: Pick<Desktop, "showMessageBox">): Promise<void> {
  try {
    const currentDir = getStoreDir();
    const previousDir = findPreviousStoreDirWithData(currentDir);
    if (previousDir) {
      const texts = TEXTS[languageIn(previousDir)];
      const answer = await desktop.showMessageBox({
        type: "warning",
        ...(isSamePlace(previousDir, preferredDir()) ? texts.writeProtected : texts.question)(previousDir, currentDir),
        defaultButton: 0,
        cancelButton: 1,
      });
      if (answer === 0) {
        const { imported, skipped } = importConfigFromDir(previousDir, currentDir);
        const copied = imported.length > 0 ? `${texts.copied}\n${imported.join("\n")}` : texts.nothing;
        const left = skipped.length > 0 ? `\n${texts.skipped}\n${skipped.join("\n")}` : "";
        await desktop.showMessageBox({ type: "info", ...texts.result(imported.length), detail: copied + left });
      }
    }
    writeStoreDirMarker(currentDir);
  } catch (error) {
    debugLog("store-dir", `变更检测失败：${messageOf(error)}`);
  }
}
