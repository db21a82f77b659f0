import { createReadStream } from "node:fs";
import fs from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { coreFailure } from "../../bridge/error-kinds.ts";
import { MAX_TEXT_FILE_BYTES } from "../../bridge/limits.ts";
import { showHiddenInName } from "../../bridge/visible-text.ts";
import { installation } from "../../desktop/installation.ts";
import { openFile, showInFolder, trashItem } from "../../desktop/system-files.ts";
import type { Desktop } from "../../desktop/types.ts";
import { desktopDirectory } from "../../desktop/user-directories.ts";
import { registerHandle, registerOn } from "../ipc/frame.ts";
import { lstat, mkdir } from "../utils/drive-files.ts";
import { copyAttributes } from "../utils/local-attributes.ts";
import { versionOf } from "../utils/local-changes.ts";
import { debugLog } from "../utils/logs.ts";
import { replaceFile } from "../utils/replace-file.ts";
import { unlessMissing } from "../utils/unless-missing.ts";
import { OpenedFiles } from "./opened-files.ts";

const JSON_FILES = [{ name: "JSON", extensions: ["json"] }];

const selectedFilePaths = new Set<string>();

/**
 * The files that the user has picked. Pages may show pictures among them even before the settings that name them are
 * saved.
 */
export const getSelectedFilePaths = (): string[] => [...selectedFilePaths];

/** Registers the handlers through which pages use this computer's files, pickers and clipboard. */
export function registerSystemIpcHandlers(desktop: Desktop): void {
  registerHandle(IPC_CHANNELS.SYSTEM_SELECT_FILE, async ({ window }, options) => {
    const file = await desktop.pickFile({ ...options, owner: window });
    if (file) selectedFilePaths.add(file);
    return file;
  });
  registerHandle(IPC_CHANNELS.SYSTEM_SELECT_FILES, ({ window }, options) =>
    desktop.pickFiles({ ...options, owner: window }),
  );
  registerHandle(IPC_CHANNELS.SYSTEM_SELECT_DIRECTORY, ({ window }, options) =>
    desktop.pickFolder({ ...options, owner: window }),
  );
  registerHandle(IPC_CHANNELS.SYSTEM_SELECT_FILE_OR_DIRECTORY, ({ window }, options) =>
    desktop.pickFileOrFolder({ ...options, owner: window }),
  );
  registerHandle(IPC_CHANNELS.SYSTEM_SAVE_DIALOG, ({ window }, options) =>
    desktop.pickSavePath({ ...options, filters: options?.filters ?? JSON_FILES, owner: window }),
  );

  registerHandle(IPC_CHANNELS.SYSTEM_GET_APP_VERSION, () => installation.version);
  registerHandle(IPC_CHANNELS.SYSTEM_GET_HOME_DIR, () => os.homedir());
  registerHandle(IPC_CHANNELS.SYSTEM_GET_DESKTOP_DIR, () => desktopDirectory());
  registerHandle(IPC_CHANNELS.SYSTEM_ENSURE_DIR, async (_event, directory) => {
    await mkdir(directory, { recursive: true });
  });
  registerHandle(IPC_CHANNELS.SYSTEM_REMOVE_DIR, (_event, directory) => trashItem(path.normalize(directory)));
  registerHandle(IPC_CHANNELS.SYSTEM_OPEN_FOLDER, (_event, file) => showInFolder(file));
  const openedFiles = new OpenedFiles();
  registerHandle(IPC_CHANNELS.SYSTEM_GET_OPENED_FILES_DIR, () => openedFiles.prepareDirectory());
  registerHandle(IPC_CHANNELS.SYSTEM_OPEN_FILE, async (_event, file) => {
    await openedFiles.noteCopy(file);
    try {
      await openFile(file);
    } catch (error) {
      throw coreFailure("系统没有可打开该类型文件的程序（{}）", { values: [error], cause: error });
    }
  });
  registerHandle(IPC_CHANNELS.SYSTEM_WRITE_TEXT_FILE, (_event, file, content) => writeTextFile(file, content));
  registerHandle(IPC_CHANNELS.SYSTEM_READ_TEXT_FILE, (_event, file) => readTextFile(file));
  registerHandle(
    IPC_CHANNELS.SYSTEM_PATH_EXISTS,
    async (_event, file) => (await unlessMissing(lstat(file))) !== undefined,
  );
  registerHandle(IPC_CHANNELS.SYSTEM_FILE_INFO, async (_event, file) => {
    const found = await unlessMissing(lstat(file));
    return found ? { ...versionOf(found), isDirectory: found.isDirectory() } : null;
  });
  registerHandle(IPC_CHANNELS.SYSTEM_GET_BG_PATH, findBackgroundPictures);

  registerHandle(IPC_CHANNELS.SYSTEM_CLIPBOARD_READ, ({ window }) => desktop.readClipboard(window));
  registerHandle(IPC_CHANNELS.SYSTEM_CLIPBOARD_WRITE, ({ window }, text) => desktop.writeClipboard(text, window));
  registerOn(IPC_CHANNELS.SYSTEM_SET_TITLE, ({ window }, title) =>
    window.setTitle(`Zyravik - ${showHiddenInName(title)}`),
  );
  registerOn(IPC_CHANNELS.SYSTEM_DEBUG_LOG, (_event, text) => debugLog("renderer", text));
}

/** Checks the limit while reading, because a device or a growing file may return more than the size that it reports. */
async function readTextFile(file: string): Promise<string> {
  const bytes = await buffer(createReadStream(file, { end: MAX_TEXT_FILE_BYTES }));
  if (bytes.length > MAX_TEXT_FILE_BYTES) throw new Error("Text file exceeds the 16 MB limit");
  return bytes.toString("utf8");
}

/**
 * Replaces the file as a whole, so that it is never left incomplete. A new file can be read only by this user, because
 * it may be a backup with the names of servers.
 */
async function writeTextFile(file: string, content: string): Promise<void> {
  const target = await fs.realpath(file).catch(() => file); // a link stays a link
  const replaced = await fs.stat(target).catch(() => undefined);
  await replaceFile(target, content, undefined, async (temporary) => {
    if (!replaced) return;
    // Failures are ignored. They occur on disks without file owners, and if the file belonged to another user. It then
    // belongs to this user.
    await fs.chown(temporary, replaced.uid, replaced.gid).catch(() => {});
    await copyAttributes(target, temporary).catch(() => {});
    await fs.chmod(temporary, replaced.mode).catch(() => {});
  });
}

/**
 * Returns the directory with the background pictures. If this installation has none, another one in a usual place is
 * used.
 */
async function findBackgroundPictures(): Promise<string> {
  const own = path.join(installation.resourcesDirectory, "bg");
  const others = ["D:\\", os.homedir(), "C:\\"].map((place) => path.join(place, "Zyravik", "resources", "bg"));
  for (const directory of [own, ...others]) {
    const isThere = await fs.access(directory).then(
      () => true,
      () => false,
    );
    if (isThere) return directory;
  }
  return own;
}
