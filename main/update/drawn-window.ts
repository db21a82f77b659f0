import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { AppWindow, Desktop } from "../../desktop/types.ts";
import { registerOn } from "../ipc/frame.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { languageIn } from "../utils/language.ts";
import { debugLog, messageOf, recordCrash } from "../utils/logs.ts";
import { forceQuit } from "../windows/quitting.ts";
import { EMPTY_WINDOW_EXIT_CODE, isInstallerWaiting } from "./first-start.ts";
import type { Updater } from "./updater.ts";

/** Rendering can take long on a busy machine, but a page that has reported an error rarely recovers. */
const DRAWING_TIMEOUT_MS = 90_000;
const TIMEOUT_AFTER_ERROR_MS = 15_000;

const { promise: drawn, resolve: reportDrawn } = Promise.withResolvers<void>();

export function registerDrawnHandler(): void {
  registerOn(IPC_CHANNELS.UPDATER_WINDOW_DRAWN, () => reportDrawn());
}

/**
 * Waits until the page of the first window has rendered. If it does not, a waiting installer is told to restore the
 * previous version. Without an installer, the core itself offers a newer release, because the user cannot do so in an
 * empty window.
 */
export async function followFirstPage(
  desktop: Desktop,
  window: AppWindow,
  updater: Updater,
  reportReady: () => void,
): Promise<void> {
  const hasFailed = Promise.withResolvers<void>();
  const stopWaitingAfter = (delayMs: number) => setTimeout(hasFailed.resolve, delayMs).unref();
  stopWaitingAfter(DRAWING_TIMEOUT_MS);
  let lastError = "";
  const stopListening = window.on("console", (level, text) => {
    if (level !== "error") return;
    if (!lastError) stopWaitingAfter(TIMEOUT_AFTER_ERROR_MS);
    lastError = text;
  });
  const isDrawn = await Promise.race([drawn.then(() => true), hasFailed.promise.then(() => false)]);
  stopListening();
  if (isDrawn) return reportReady();
  if (window.isDestroyed) return;

  recordCrash("the window stayed empty", lastError);
  if (isInstallerWaiting()) process.exit(EMPTY_WINDOW_EXIT_CODE);
  reportReady();
  await offerRepair(desktop, updater).catch((error) => debugLog("updater", messageOf(error)));
}

async function offerRepair(desktop: Desktop, updater: Updater): Promise<void> {
  const { hasUpdate, url, sha256, version } = await updater.check();
  if (!hasUpdate || !sha256) return;
  const question = new AbortController();
  void drawn.then(() => question.abort());
  const texts =
    languageIn(getStoreDir()) === "en-US"
      ? {
          message: "The window stays empty",
          detail: `Version v${version} has been released, and may mend this. Download and install it?`,
          buttons: ["Install", "Cancel"],
        }
      : {
          message: "窗口没有显示出来",
          detail: `已发布新版本 v${version}，可能已修复此问题。是否下载并安装？`,
          buttons: ["安装", "取消"],
        };
  const answer = await desktop.showMessageBox({
    type: "warning",
    title: "Zyravik",
    ...texts,
    signal: question.signal,
  });
  if (answer !== 0) return;
  const packagePath = await updater.download(url, sha256);
  // An empty window cannot contain unsaved work, so there is no need to ask.
  await updater.install(packagePath, async () => true);
  await forceQuit();
}
