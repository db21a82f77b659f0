/*
 * Decides which rows the context menu has and what each one runs. The kind of entry picks one of
 * three builders, which share the rows for a place and the rows for entries. Builders write false
 * for a row that does not apply, and the last step drops these and the dividers they leave without
 * use. Nothing runs while the rows are built: each holds a closure over the paths that were fixed
 * when the menu opened.
 */
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import {
  getSftpFileAction,
  isSftpEditableFile,
  isSftpTextFile,
  type SftpFileAction,
} from "../../remote-fs/file-types.ts";
import { basename } from "../../remote-fs/paths.ts";
import type { PlainTextKey, Translate } from "../../texts/index.ts";
import { commands } from "../commands.ts";
import { copyNamesAsText, copyPathsAsText } from "../operations/copy-text.ts";
import { createFile, createFolder } from "../operations/create.ts";
import { deletePaths } from "../operations/delete.ts";
import { compress, duplicate } from "../operations/duplicate-and-compress.ts";
import { paste, putOnClipboard } from "../operations/file-clipboard.ts";
import { openTerminalHere } from "../operations/open-terminal.ts";
import { changeOwner, openChmodDialog } from "../operations/permissions.ts";
import { showProperties } from "../operations/properties.ts";
import { refreshViews } from "../operations/refresh.ts";
import { usePanelStore } from "../panel-store.ts";
import type { SftpContextMenuState } from "./menu-store.ts";

export interface MenuItem {
  label: string;
  /**
   * The menu neither waits for the result nor catches a failure, so an action has to report its
   * own.
   */
  run(): unknown;
  /** Only a hint: the list handles the keys. */
  shortcut?: string;
  /**
   * For text that the label shortens, such as the full path behind the name of a paste target.
   */
  title?: string;
  danger?: boolean;
}

export const DIVIDER = "divider";
type Row = MenuItem | typeof DIVIDER;
/** False for a row that this menu does not show. */
type Rows = (Row | false)[];

/**
 * The path and the clipboard count are those of the latest render, while the selected paths stay
 * as they were at opening.
 */
interface MenuInput extends SftpContextMenuState {
  currentPath: string;
  clipboardCount: number;
}

/**
 * The first row of a single file is named after what opening it does. A new action without a text
 * here fails the type check.
 */
const PRIMARY_TEXTS: Record<SftpFileAction, PlainTextKey> = {
  edit: "sftp.edit",
  preview: "sftp.preview",
  extract: "sftp.extractTo",
  "open-external": "sftp.openExternal",
};

/** The menu of a directory, of any other entry, or of the list's blank area. */
export function menuRows(menu: MenuInput, t: Translate): Row[] {
  const { entry } = menu;
  // A link has a type of its own and gets the rows of a file, even if it leads to a directory.
  const rows = !entry ? blankRows(menu, t) : (entry.type === "directory" ? directoryRows : fileRows)(menu, entry, t);
  // The false rows have to go first, because a divider is judged by the neighbours that are really
  // shown. From divider, A, divider, divider, B, divider there remain A, divider, B.
  const shown = rows.filter((row) => row !== false);
  // A section without a row takes its divider with it.
  return shown.filter(
    (row, index) => row !== DIVIDER || (index > 0 && shown[index + 1] !== DIVIDER && index + 1 < shown.length),
  );
}

/**
 * Without an entry, the place of all these rows is the current directory.
 */
function blankRows(menu: MenuInput, t: Translate): Rows {
  const place = placeItems(menu, t);
  return [
    ...place.upload,
    place.openTerminal,
    DIVIDER,
    ...place.create,
    place.paste && DIVIDER,
    place.paste,
    DIVIDER,
    place.refresh,
  ];
}

/**
 * Rows that open or edit need a single selected path; downloading, copying and deleting also work
 * on several.
 */
function fileRows(menu: MenuInput, entry: RemoteFileEntry, t: Translate): Rows {
  const place = placeItems(menu, t);
  const isSingle = menu.selectedPaths.length === 1;
  // Stays undefined for several paths and for anything but a plain file. A single link therefore
  // gets the general text for opening and no row for editing.
  const action = isSingle && entry.type === "file" ? getSftpFileAction(entry.name) : undefined;
  // The row for editing is left out below when the first row already edits.
  const isEditable = action !== undefined && (isSftpEditableFile(entry.name) || isSftpTextFile(entry.name));
  return [
    isSingle && { label: t(action ? PRIMARY_TEXTS[action] : "sftp.open"), run: () => commands.open(entry) },
    isEditable && action !== "edit" && { label: t("sftp.edit"), shortcut: "E", run: () => commands.edit(entry) },
    action === "open-external" && { label: t("sftp.openAsText"), run: () => commands.edit(entry) },
    DIVIDER,
    ...place.upload,
    downloadItem(menu, t),
    DIVIDER,
    ...place.create,
    ...entryRows(menu, entry, t, { canCompress: action !== "extract" }),
    DIVIDER,
    place.refresh,
  ];
}

/**
 * With several paths selected, uploads still go to the directory that was clicked, while the
 * terminal row disappears.
 */
function directoryRows(menu: MenuInput, entry: RemoteFileEntry, t: Translate): Rows {
  const place = placeItems(menu, t);
  const isSingle = menu.selectedPaths.length === 1;
  return [
    isSingle && { label: t("sftp.open"), run: () => commands.open(entry) },
    isSingle && DIVIDER,
    downloadItem(menu, t),
    isSingle && { label: t("sftp.packageDownload"), run: () => commands.download(menu.selectedPaths, true) },
    DIVIDER,
    ...place.upload,
    isSingle && place.openTerminal,
    DIVIDER,
    ...place.create,
    ...entryRows(menu, entry, t, { canCompress: true }),
  ];
}

/** What acts on a place: the directory that was clicked, else the current one. New entries always go to the latter. */
function placeItems({ sessionId, entry, currentPath, clipboardCount }: MenuInput, t: Translate) {
  // With /srv as the current path and a click on /srv/logs, uploads, paste and terminal use
  // /srv/logs, and the paste label ends in "logs" without a key hint. A click on a file in /srv
  // uses /srv.
  const directory = entry?.type === "directory" ? entry.path : currentPath;
  return {
    upload: [
      { label: t("sftp.uploadFilesHere"), run: () => commands.uploadFiles(directory) },
      { label: t("sftp.uploadFoldersHere"), run: () => commands.uploadFolder(directory) },
    ],
    create: [
      { label: t("sftp.newFile"), run: () => createFile(sessionId) },
      { label: t("sftp.newFolder"), run: () => createFolder(sessionId) },
    ],
    openTerminal: { label: t("sftp.openTerminalHere"), run: () => openTerminalHere(sessionId, directory) },
    paste: clipboardCount > 0 && {
      label: `${t("sftp.paste", { count: clipboardCount })} → ${basename(directory)}`,
      title: directory,
      // The key always pastes into the current directory.
      shortcut: directory === currentPath ? "Ctrl+V" : undefined,
      run: () => paste(sessionId, directory),
    },
    refresh: { label: t("sftp.refresh"), shortcut: "F5", run: () => refreshViews(sessionId) },
  };
}

/**
 * The count appears in the label from two paths on.
 */
const downloadItem = ({ selectedPaths: paths }: MenuInput, t: Translate): MenuItem => ({
  label: paths.length > 1 ? t("sftp.downloadCount", { count: paths.length }) : t("sftp.download"),
  run: () => commands.download(paths),
});

/** What files and directories have in common. */
function entryRows(
  menu: MenuInput,
  entry: RemoteFileEntry,
  t: Translate,
  { canCompress }: { canCompress: boolean },
): Rows {
  const { sessionId, selectedPaths: paths, fromTree } = menu;
  // Counts the selected paths, not the clicked entry: renaming, duplicating, compressing and the
  // properties are offered for one path alone.
  const isSingle = paths.length === 1;
  // An entry can be in the tree and in the list at once, so the state also records where the menu
  // was opened.
  const startRename = () => usePanelStore.setState({ inlineRename: { path: entry.path, isInTree: fromTree } });
  return [
    DIVIDER,
    { label: t("sftp.copy"), shortcut: "Ctrl+C", run: () => putOnClipboard(sessionId, paths, "copy") },
    { label: t("sftp.cutAction"), shortcut: "Ctrl+X", run: () => putOnClipboard(sessionId, paths, "cut") },
    { label: t("sftp.copyPath"), run: () => copyPathsAsText(paths) },
    { label: t("sftp.copyFilename"), run: () => copyNamesAsText(paths) },
    placeItems(menu, t).paste,
    isSingle && { label: t("sftp.rename"), shortcut: "F2", run: startRename },
    {
      label: isSingle ? t("sftp.deleteAction") : t("sftp.deleteActionCount", { count: paths.length }),
      shortcut: "Del",
      danger: true,
      // Takes the whole selection, which is why the label above tells the count.
      run: () => deletePaths(sessionId, paths),
    },
    DIVIDER,
    isSingle && { label: t("sftp.createDuplicate"), run: () => duplicate(sessionId, paths) },
    isSingle && canCompress && { label: t("sftp.createCompress"), run: () => compress(sessionId, paths) },
    DIVIDER,
    { label: t("sftp.changePermission"), run: () => openChmodDialog(sessionId, paths, entry) },
    { label: t("sftp.changeOwner"), run: () => changeOwner(sessionId, paths) },
    isSingle && DIVIDER,
    isSingle && { label: t("sftp.properties"), shortcut: "Alt+Enter", run: () => showProperties(sessionId, entry) },
  ];
}
