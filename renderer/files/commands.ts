import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { openFile } from "../documents/open-file.ts";
import { getActiveSessionId } from "../remote-fs/active-session.ts";
import { downloadPaths } from "../transfers/download.ts";
import { pickAndUploadFiles, pickAndUploadFolder, uploadDroppedItems } from "../transfers/upload.ts";
import { openContextMenu } from "./menu/menu-store.ts";
import { openFromTree, openOrActOnFile } from "./open-entry.ts";
import { deletePaths } from "./operations/delete.ts";
import { pasteByKey, putOnClipboard } from "./operations/file-clipboard.ts";
import { showProperties } from "./operations/properties.ts";
import { refreshViews } from "./operations/refresh.ts";
import { submitRename } from "./operations/rename.ts";

/** Operations show their own failures, so their promises are not awaited. */
const inActiveSession =
  <Arguments extends unknown[]>(operation: (sessionId: string, ...args: Arguments) => unknown) =>
  (...args: Arguments): void => {
    const sessionId = getActiveSessionId();
    if (sessionId) operation(sessionId, ...args);
  };

/** What the buttons, keys and clicks of the panel's views start. */
export const commands = {
  openContextMenu,
  submitRename: inActiveSession(submitRename),
  deletePaths: inActiveSession(deletePaths),
  putOnClipboard: inActiveSession(putOnClipboard),
  pasteByKey: inActiveSession(pasteByKey),
  showProperties: inActiveSession(showProperties),
  refresh: inActiveSession(refreshViews),
  /** Enter or a double click in the list. */
  open: inActiveSession(openOrActOnFile),
  /** A file in the tree, which is opened by its name alone: its content is not looked at. */
  openFromTree: inActiveSession(openFromTree),
  edit: ({ path, name }: RemoteFileEntry): void => void openFile(path, name),
  uploadFiles: inActiveSession(pickAndUploadFiles),
  uploadFolder: inActiveSession(pickAndUploadFolder),
  download: inActiveSession(downloadPaths),
  /** Local files dropped on the list, for the current directory. */
  drop: inActiveSession(uploadDroppedItems),
};
