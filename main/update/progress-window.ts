import path from "node:path";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { UpdateProgressRecord } from "../../bridge/records/services.ts";
import { isProcessAlive } from "../../desktop/processes.ts";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import { attachPage, registerHandle, registerOn } from "../ipc/frame.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { languageIn } from "../utils/language.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readJsonObject } from "../utils/read-json.ts";
import { readProgress, stateFilesIn } from "./state-files.ts";

const WIDTH = 460;
const FIRST_HEIGHT = 172;
const MIN_HEIGHT = 120;
const MAX_HEIGHT = 400;

/**
 * Opens the window that shows the installer's progress, in a process of its own that uses neither the stores nor the
 * vault.
 */
export async function createUpdateMonitorWindow(desktop: Desktop): Promise<void> {
  // This process runs from a copy of the installation, so its own data directory is not that of the application.
  const progressPath = process.env.ZYRAVIK_UPDATE_PROGRESS_PATH || stateFilesIn(getStoreDir()).progressPath;
  const settings = readJsonObject(path.join(path.dirname(progressPath), "settings.json"));
  const isDark = settings?.theme === "dark";
  const language = languageIn(path.dirname(progressPath));
  const backgroundColor = isDark ? "#1f2329" : undefined;
  const window = await desktop.createWindow({ title: "Zyravik", width: WIDTH, height: FIRST_HEIGHT, backgroundColor });

  let hasFailed = false;
  registerProgressHandlers(progressPath, () => {
    // The window is focused, because the user may have switched to another one.
    if (!hasFailed) window.focus().catch((error) => debugLog("updater", messageOf(error)));
    hasFailed = true;
  });
  registerOn(IPC_CHANNELS.UPDATER_SET_MONITOR_HEIGHT, async ({ windowId }, height) => {
    if (windowId !== window.id) return;
    await window.setContentHeight(Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, Math.round(Number(height)) || 0)));
  });
  attachPage(window);
  window.on("closeRequested", () => window.destroy());
  window.on("crashed", () => window.destroy());
  await window.load(`/?mode=update-monitor&theme=${isDark ? "dark" : "light"}&lang=${language}`);
  // The positions of the displays are known only once a page is open.
  await centre(window, desktop).catch((error) => debugLog("updater", messageOf(error)));
}

async function centre(window: AppWindow, desktop: Desktop): Promise<void> {
  const [display] = await desktop.displays();
  if (!display) return;
  const { x, y, width, height } = display.workArea;
  await window.setBounds({ x: Math.round(x + (width - WIDTH) / 2), y: Math.round(y + (height - FIRST_HEIGHT) / 2) });
}

export function registerProgressHandlers(progressPath: string, onFailure = () => {}): void {
  registerHandle(IPC_CHANNELS.UPDATER_GET_PROGRESS, () => {
    const record = readLiveProgress(progressPath);
    if (record?.phase === "failed") onFailure();
    return record;
  });
  registerHandle(IPC_CHANNELS.UPDATER_IS_PROCESS_ALIVE, (_event, processId) => isProcessAlive(Number(processId)));
}

/**
 * Reads the installer's progress. An installer that was killed cannot report its failure, so a record of a dead process
 * counts as failed.
 */
function readLiveProgress(progressPath: string): UpdateProgressRecord | null {
  const hasEnded = (record: UpdateProgressRecord | null) => record?.phase === "done" || record?.phase === "failed";
  const record = readProgress(progressPath);
  if (!record?.installerPid || hasEnded(record) || isProcessAlive(record.installerPid)) return record;
  // The installer may have written its final state just before it exited.
  const last = readProgress(progressPath);
  return hasEnded(last) ? last : { ...record, phase: "failed", percent: 100, reason: "The installer has ended early" };
}
