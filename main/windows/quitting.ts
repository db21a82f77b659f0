import type { AppWindow, Desktop, Tray } from "../../desktop/types.ts";
import { openWindows } from "../ipc/pages.ts";
import { logLifeCycle, messageOf } from "../utils/logs.ts";
import { cleanupBeforeQuit } from "../utils/stop-at-quit.ts";

const FORCED_EXIT_AFTER_MS = 5000;

/** Ended before the services. */
const shown: { desktop?: Desktop; tray?: Tray | null; mainWindow?: AppWindow } = {};
export const keepUntilQuit = (parts: typeof shown): unknown => Object.assign(shown, parts);

/** The window that shows what concerns the whole application: the main window, or else the oldest one. */
export function getAliveWindow(): AppWindow | undefined {
  return shown.mainWindow?.isDestroyed === false ? shown.mainWindow : openWindows()[0];
}

let isQuitting = false;
export const isEnding = () => isQuitting;

/** Ends everything in order, without a question, and within five seconds whatever hangs. */
export async function forceQuit(): Promise<void> {
  logLifeCycle(`forceQuit ENTER isQuitting=${isQuitting}`);
  if (isQuitting) {
    logLifeCycle("forceQuit SKIP");
    return;
  }
  isQuitting = true;
  const exitAnyway = () => {
    logLifeCycle("force quit fallback");
    // After its listeners, an ordinary exit waits for every thread. One may wait for a drive that does not answer, and
    // until then no new start would find its place free.
    process.on("exit", () => process.kill(process.pid, "SIGKILL"));
    process.exit(0);
  };
  setTimeout(exitAnyway, FORCED_EXIT_AFTER_MS);

  removeTray();
  const desktopClosed = shown.desktop?.close();
  await cleanupBeforeQuit();
  await desktopClosed;
  logLifeCycle("forceQuit EXIT calling app.quit()");
  logLifeCycle("before-quit");
  logLifeCycle("will-quit");
  void forceQuit();
  process.exit(0);
}

function removeTray() {
  try {
    if (!shown.tray) return;
    shown.tray.destroy();
    logLifeCycle("tray.destroy OK");
  } catch (error) {
    logLifeCycle(`tray.destroy ERR: ${messageOf(error)}`);
  }
}
