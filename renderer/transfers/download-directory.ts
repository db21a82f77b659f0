import { useAppStore } from "../state/app-store.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { joinLocalPath } from "./local-paths.ts";

/** The folder that downloads go to, created if need be; null when the user chose none or it cannot be used. */
export async function getDownloadDirectory(): Promise<string | null> {
  const { system } = window.zyravik;
  const settings = useAppStore.getState().settings?.sftp;
  try {
    const directory = settings?.askDownloadLocation
      ? await system.selectDirectory()
      : settings?.defaultLocalPath || (await getDefaultDownloadPath());
    if (directory) await system.ensureDir(directory);
    return directory;
  } catch (error) {
    notify("error", t("sftp.downloadDirFailed", { error: errorMessage(error) }));
    return null;
  }
}

async function getDefaultDownloadPath(): Promise<string> {
  const { system } = window.zyravik;
  try {
    const directory = joinLocalPath(await system.getDesktopDir(), "zvdownload");
    await system.ensureDir(directory);
    return directory;
  } catch {
    // If this folder cannot be created either, the caller notifies the user.
    return system.getPlatform() === "win32" ? "C:\\Users\\Public\\Desktop\\zvdownload" : "/home/Desktop/zvdownload";
  }
}
