import { mkdirSync, mkdtempSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { startDesktop } from "../../desktop/desktop.ts";
import { openSecureStorage } from "../../desktop/secure-storage.ts";
import { claimSingleInstance } from "../../desktop/single-instance.ts";
import { showErrorBox } from "../../desktop/system.ts";
import { type Desktop, DesktopMissingError, LOCAL_ASSET_SCHEME, type PageRequest } from "../../desktop/types.ts";
import { isTrustedRendererUrl, openExternalIfAllowed } from "../ipc/own-page.ts";
import { onPageGone, openWindows } from "../ipc/pages.ts";
import { getStoreDir, prepareStoreDir } from "../utils/data-directory.ts";
import { debugLog, messageOf, Q } from "../utils/logs.ts";
import { developmentVariable, USER_DATA_DIR } from "../utils/places.ts";
import { makePrivateDirectory } from "../utils/private-files.ts";
import { forceQuit, getAliveWindow, isEnding, keepUntilQuit } from "../windows/quitting.ts";
import { APP_ICON } from "./icons.ts";
import { answerPictureRequest } from "./local-pictures.ts";
import { answerFileRequest, probeDevServer } from "./page-files.ts";
import { isStoreDirChangeCheckEnabled, offerPreviousConfiguration } from "./previous-data-directory.ts";

/** Loaded while the browser starts. No page is there before it. */
let workbench: typeof import("./workbench.ts");

/**
 * Brings the application up, or hands over to the one that runs already. The browser takes as long to start as the rest
 * of the core takes to load, so this file itself needs little, and both happen together.
 */
export async function startApplication(reportReady: () => void): Promise<void> {
  Q(`START pid=${process.pid} ppid=${process.ppid}`);
  const showWindow = () => void getAliveWindow()?.focus();
  if (!mayRunBesideOthers && !(await claimSingleInstance(lockDirectory(), showWindow, isEnding))) {
    Q("Another instance is already running, quitting");
    process.exit(0);
  }
  installExitHandlers(reportReady);
  await prepareDataDirectory();

  // Not beside what follows: loading the core would keep the server's answer waiting until it counts as missing.
  await probeDevServer();
  const starting = Promise.all([openDesktop(), openSecureStorage()]);
  workbench = await import("./workbench.ts");
  const [desktop, secureStorage] = await starting;
  keepUntilQuit({ desktop });
  // No store has touched its file yet: what this start would make of the defaults must not pass for the user's own.
  if (isStoreDirChangeCheckEnabled()) await offerPreviousConfiguration(desktop);
  await workbench.openWorkbench(desktop, secureStorage, reportReady);
}

const mayRunBesideOthers = developmentVariable("ZYRAVIK_ALLOW_MULTIPLE") === "1";

/** Holds the single-instance lock: the same for all of a user's starts, whatever data directory they would choose. */
function lockDirectory(): string {
  try {
    mkdirSync(USER_DATA_DIR, { recursive: true, mode: 0o700 });
    return USER_DATA_DIR;
  } catch {
    const directory = path.join(os.tmpdir(), "Zyravik");
    makePrivateDirectory(directory);
    return directory;
  }
}

function installExitHandlers(reportReady: () => void) {
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    process.on(signal, () => {
      Q(signal);
      reportReady(); // what fails from now on is no failed start
      void forceQuit();
    });
  }
  process.on("exit", (code) => Q(`exit code=${code}`));
  onPageGone(() => {
    if (openWindows().length > 0) return;
    Q("window-all-closed");
    void forceQuit();
  });
}

async function prepareDataDirectory() {
  try {
    prepareStoreDir();
  } catch (error) {
    const reason = messageOf(error);
    debugLog(`[store-dir] 数据目录不可用：${getStoreDir()}（${reason}）`);
    await showErrorBox("Zyravik 无法启动", `数据目录不可写：\n${getStoreDir()}\n\n${reason}`);
    process.exit(1);
  }
}

async function openDesktop(): Promise<Desktop> {
  const devtoolsPort = developmentVariable("ZYRAVIK_DEVTOOLS_PORT");
  try {
    return await startDesktop({
      // The browser's profile belongs to one process at a time.
      profileDirectory: mayRunBesideOthers
        ? mkdtempSync(path.join(os.tmpdir(), "zyravik-browser-"))
        : path.join(getStoreDir(), "browser"),
      get bridgeScript() {
        return workbench.bridgeScript;
      },
      answerRequest,
      isOwnPage: isTrustedRendererUrl,
      openOutside: openExternalIfAllowed,
      iconPath: APP_ICON,
      devtoolsPort: devtoolsPort === undefined ? undefined : Number(devtoolsPort),
      log: (text) => debugLog("desktop", text),
    });
  } catch (error) {
    if (!(error instanceof DesktopMissingError)) throw error;
    console.error(error.message);
    process.exit(1);
  }
}

async function answerRequest(request: PageRequest) {
  if (!request.url.startsWith(LOCAL_ASSET_SCHEME)) return answerFileRequest(request, workbench.getStreamPort());
  return answerPictureRequest(request.url, await workbench.showablePictures());
}
