import type { AppWindow, Desktop, Tray } from "../../desktop/types.ts";
import { openWindows } from "../ipc/pages.ts";
import { logLifeCycle, messageOf } from "../utils/logs.ts";
import { cleanupBeforeQuit } from "../utils/stop-at-quit.ts";

const FORCED_EXIT_AFTER_MS = 5000;

/** The visible parts of the application, which are closed before the services are stopped. */
const shown: { desktop?: Desktop; tray?: Tray | null; mainWindow?: AppWindow } = {};
export const keepUntilQuit = (parts: typeof shown): unknown => Object.assign(shown, parts);

/**
 * Returns the window for everything that concerns the whole application: the main window or, if it is closed, the
 * oldest one.
 */
export function getAliveWindow(): AppWindow | undefined {
  return shown.mainWindow?.isDestroyed === false ? shown.mainWindow : openWindows()[0];
}

let isQuitting = false;
export const isEnding = () => isQuitting;

/** Quits in order and without asking. If something hangs, the process ends after five seconds all the same. */
export async function forceQuit(): Promise<void> {
  logLifeCycle(`forceQuit ENTER isQuitting=${isQuitting}`);
  if (isQuitting) {
    logLifeCycle("forceQuit SKIP");
    return;
  }
  isQuitting = true;
  const exitAnyway = () => {
    logLifeCycle("force quit fallback");
    // `process.exit` waits for all threads, and one may be blocked by a drive that does not answer. Until the process
    // has ended, the application could not be started again.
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
  // The log of an orderly quit always ends with the lines of a repeated call.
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
