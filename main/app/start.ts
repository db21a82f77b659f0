import { mkdirSync, mkdtempSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { bridgeScript } from "../../bridge/zyravik.ts";
import { startDesktop } from "../../desktop/desktop.ts";
import { installation } from "../../desktop/installation.ts";
import { openSecureStorage } from "../../desktop/secure-storage.ts";
import { claimSingleInstance } from "../../desktop/single-instance.ts";
import { openAddress, showErrorBox, trashItem } from "../../desktop/system.ts";
import { type Desktop, DesktopMissingError, LOCAL_ASSET_SCHEME, type PageRequest } from "../../desktop/types.ts";
import { isTrustedRendererUrl } from "../ipc/frame.ts";
import { onPageGone, openWindows } from "../ipc/pages.ts";
import { registerIpcHandlers } from "../ipc/register.ts";
import { getSelectedFilePath } from "../ipc/system-handlers.ts";
import { applyPendingFactoryReset } from "../store/factory-reset.ts";
import { provideStoreServices, settingsStore } from "../store/stores.ts";
import { reportDamagedFiles } from "./damaged-files.ts";
import { getStoreDir, prepareStoreDir } from "./data-directory.ts";
import { offerDesktopShortcut } from "./desktop-shortcut.ts";
import { answerPictureRequest, type LocalAssetRoots } from "./local-pictures.ts";
import { debugLog, messageOf, Q } from "./logs.ts";
import { createMainWindow } from "./main-window.ts";
import { answerFileRequest, probeDevServer } from "./page-files.ts";
import { developmentVariable, USER_DATA_DIR } from "./places.ts";
import { isStoreDirChangeCheckEnabled, offerPreviousConfiguration } from "./previous-data-directory.ts";
import { makePrivateDirectory } from "./private-files.ts";
import { forceQuit, getAliveWindow, keepUntilQuit } from "./quitting.ts";
import { APP_ICON, createTray } from "./tray.ts";

/** Brings the application up, or hands over to the one that runs already. */
export async function startApplication(reportReady: () => void): Promise<void> {
  Q(`START pid=${process.pid} ppid=${process.ppid}`);
  if (!mayRunBesideOthers && !(await claimSingleInstance(meetingPlace(), () => void getAliveWindow()?.focus()))) {
    Q("Another instance is already running, quitting");
    process.exit(0);
  }
  installExitHandlers();
  await prepareDataDirectory();

  const [desktop, secureStorage] = await Promise.all([openDesktop(), openSecureStorage(), probeDevServer()]);
  reportReady();
  keepUntilQuit({ desktop });
  // No store has touched its file yet: what this start would make of the defaults must not pass for the user's own.
  if (isStoreDirChangeCheckEnabled()) await offerPreviousConfiguration(desktop);

  await resetWhenAsked(desktop);

  provideStoreServices({ secureStorage, trashItem });
  registerIpcHandlers(desktop);
  keepUntilQuit({ mainWindow: await createMainWindow(desktop, settingsStore) });
  reportDamagedFiles(desktop);
  keepUntilQuit({ tray: await createTray(desktop) });
  await offerDesktopShortcut(desktop, settingsStore);
}

const mayRunBesideOthers = developmentVariable("ZYRAVIK_ALLOW_MULTIPLE") === "1";

/** Where the starts of one user find each other, whatever data directory they would choose. */
function meetingPlace(): string {
  try {
    mkdirSync(USER_DATA_DIR, { recursive: true, mode: 0o700 });
    return USER_DATA_DIR;
  } catch {
    const directory = path.join(os.tmpdir(), "Zyravik");
    makePrivateDirectory(directory);
    return directory;
  }
}

function installExitHandlers() {
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    process.on(signal, () => {
      Q(signal);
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

async function resetWhenAsked({ clearPageStorage }: Desktop) {
  try {
    const result = await applyPendingFactoryReset({ trashItem, clearPageStorage });
    if (!result) return;
    debugLog(`[factory-reset] 完成：移入回收站 ${result.moved.length} 项，失败 ${result.failed.length} 项`);
  } catch (error) {
    debugLog(`[factory-reset] 失败：${messageOf(error)}`);
  }
}

async function openDesktop(): Promise<Desktop> {
  const devtoolsPort = developmentVariable("ZYRAVIK_DEVTOOLS_PORT");
  // The browser's profile belongs to one process at a time.
  const profileDirectory = mayRunBesideOthers
    ? mkdtempSync(path.join(os.tmpdir(), "zyravik-browser-"))
    : path.join(getStoreDir(), "browser");
  try {
    return await startDesktop({
      profileDirectory,
      bridgeScript,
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

/** No stream server serves previews yet. */
const STREAM_PORT = 0;

async function answerRequest(request: PageRequest) {
  if (!request.url.startsWith(LOCAL_ASSET_SCHEME)) return answerFileRequest(request, STREAM_PORT);
  return answerPictureRequest(request.url, await showablePictures());
}

async function showablePictures(): Promise<LocalAssetRoots> {
  const { backgroundImage, customBackgroundImage, customBackgroundImages = [] } = (await settingsStore.get()).terminal;
  return {
    chosenFiles: [backgroundImage, customBackgroundImage, ...customBackgroundImages, getSelectedFilePath()],
    folders: [installation.resourcesDirectory],
  };
}

/** Links in a page, also those that a server printed, open outside: on the web or as mail, and nothing else. */
function openExternalIfAllowed(address: string) {
  if (!["http:", "https:", "mailto:"].includes(URL.parse(address)?.protocol ?? "")) return;
  openAddress(address).catch((error) => debugLog(`[window] ${messageOf(error)}`));
}
