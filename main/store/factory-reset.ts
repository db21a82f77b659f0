import { existsSync } from "node:fs";
import { readdir, readFile, rm } from "node:fs/promises";
import path from "node:path";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { coreFailure } from "../../bridge/error-kinds.ts";
import { registerHandle } from "../ipc/frame.ts";
import { prepareStoreDir } from "../utils/data-directory.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { replaceFile } from "../utils/replace-file.ts";
import { isKeptCopy } from "../utils/set-aside.ts";
import { mayApplicationClose } from "../windows/closing.ts";
import { forceQuit, getAliveWindow } from "../windows/quitting.ts";
import { CONFIGURATION_FILES } from "./configuration-files.ts";

const RESET_MARKER = "factory-reset.pending";
const FORCED_EXIT_AFTER_MS = 2000;

/** What a reset takes away besides the copies that were kept of damaged files. */
const FACTORY_RESET_TARGETS: readonly string[] = [
  ...CONFIGURATION_FILES,
  "transfer-state.json",
  "page-storage.json",
  "server-repairs.json",
  "telemetry.json",
  "logs",
  ".updates",
  ".update-safety",
];
const PAGE_STORAGE = "localStorage";

const factoryResetMarkerPath = () => path.join(prepareStoreDir(), RESET_MARKER);

/**
 * Answers the request for a factory reset: the application starts again, and clears itself before it shows a window.
 * The user may still say no when a window asks about open work; then nothing is reset, and the request fails.
 */
export function registerFactoryResetHandler({ restartAtExit }: { restartAtExit(): void }): void {
  registerHandle(IPC_CHANNELS.APP_FACTORY_RESET, async () => {
    const window = getAliveWindow();
    if (window && !(await mayApplicationClose(window))) throw coreFailure("已取消退出");
    // Not before the consent: whatever ends the application during the question must not reset it.
    await replaceFile(factoryResetMarkerPath(), new Date().toISOString());
    debugLog("factory-reset", "标记已写入，准备重启应用");
    restartAtExit();
    setTimeout(() => {
      debugLog("factory-reset", "quit 未生效，强制退出");
      process.exit(0);
    }, FORCED_EXIT_AFTER_MS).unref();
    void forceQuit();
  });
}

export interface FactoryResetServices {
  trashItem(path: string): Promise<void>;
  /** Empties the key-value storage of the pages. */
  clearPageStorage(): Promise<void>;
}

export interface FactoryResetResult {
  moved: string[];
  missing: string[];
  failed: { name: string; error: string }[];
}

/**
 * Moves everything that the user has set up to the system's trash when a reset was asked for. It has to run before the
 * vault, the windows and the handlers exist. What could not be moved is tried again at the next start, and only that:
 * the user may have entered new things by then.
 */
export async function applyPendingFactoryReset(
  services: FactoryResetServices,
): Promise<FactoryResetResult | undefined> {
  const directory = prepareStoreDir();
  const marker = factoryResetMarkerPath();
  if (!existsSync(marker)) return undefined;

  const result: FactoryResetResult = { moved: [], missing: [], failed: [] };
  const attempt = async (name: string, action: () => Promise<void>): Promise<boolean> => {
    try {
      await action();
      return true;
    } catch (error) {
      result.failed.push({ name, error: messageOf(error) });
      return false;
    }
  };

  const isDue = await readRemaining(marker);
  const targets = [...FACTORY_RESET_TARGETS, ...(await readdir(directory)).filter(isKeptCopy)];
  for (const name of targets.filter(isDue)) {
    const target = path.join(directory, name);
    if (!existsSync(target)) result.missing.push(name);
    else if (await attempt(name, () => services.trashItem(target))) result.moved.push(name);
  }
  if (isDue(PAGE_STORAGE)) await attempt(PAGE_STORAGE, () => services.clearPageStorage());
  if (result.failed.length === 0) await attempt(RESET_MARKER, () => services.trashItem(marker));
  if (result.failed.length > 0) await writeRemaining(marker, result);

  const { moved, missing, failed } = result;
  const failures = failed.map(({ name, error }) => `${name}（${error}）`).join("、");
  debugLog(
    "factory-reset",
    `移入回收站 ${moved.length} 项（跳过 ${missing.length} 项不存在的）` +
      (failed.length > 0 ? `；失败 ${failed.length} 项：${failures}` : ""),
  );
  return result;
}

/** A marker names what an earlier start could not clear; any other content asks for everything. */
async function readRemaining(marker: string): Promise<(name: string) => boolean> {
  try {
    const { remaining } = JSON.parse(await readFile(marker, "utf8"));
    if (Array.isArray(remaining)) return (name) => remaining.includes(name);
  } catch {
    // A new request holds only its time, which is no JSON object.
  }
  return () => true;
}

async function writeRemaining(marker: string, { failed }: FactoryResetResult): Promise<void> {
  try {
    await replaceFile(marker, JSON.stringify({ remaining: failed.map(({ name }) => name) }));
  } catch (error) {
    // On a full disk the marker would ask for a whole reset at every start. It is better to leave some old files.
    await rm(marker, { force: true });
    throw error;
  }
}
