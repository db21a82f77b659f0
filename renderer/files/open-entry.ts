import type { RemoteDocumentContent, RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { openExtractDialog } from "../documents/extract/extract-store.ts";
import { isFileOpen, openFile } from "../documents/open-file.ts";
import { openPreview } from "../documents/preview/preview-store.ts";
import { getActiveSessionId } from "../remote-fs/active-session.ts";
import { getSftpFileAction, isLikelyTextContent } from "../remote-fs/file-types.ts";
import { selectDir } from "../remote-fs/navigation.ts";
import { notify, notifyFailure, notifyWhile } from "../state/notify.ts";
import { t } from "../texts/index.ts";
import { downloadAndOpen } from "../transfers/download.ts";

const SNIFF_MAX_BYTES = 2 * 1024 * 1024;

/** Opens an entry of the list; a link is opened as what it points to, under its own name. */
export async function openOrActOnFile(sessionId: string, entry: RemoteFileEntry): Promise<void> {
  const type = entry.type === "symlink" ? await typeBehindLink(sessionId, entry.path) : entry.type;
  if (getActiveSessionId() !== sessionId) return;
  if (type === "directory") return selectDir(entry.path);
  if (type !== "file") return refuseSpecialFile(type, entry);
  if (getSftpFileAction(entry.name) !== "open-external") return openByName(sessionId, entry);
  if (isFileOpen(sessionId, entry.path)) return openFile(entry.path, entry.name);
  const text = await notifyWhile(t("sftp.openingFile", { name: entry.name }), readText(sessionId, entry.path));
  // Another server may have a file of the same path.
  if (getActiveSessionId() !== sessionId) return;
  await (text ? openFile(entry.path, entry.name, text) : openByName(sessionId, entry));
}

/** Opens an entry of the tree that it does not list as a directory; a link may still lead to one. */
export async function openFromTree(sessionId: string, entry: RemoteFileEntry): Promise<void> {
  const type = entry.type === "symlink" ? await typeBehindLink(sessionId, entry.path) : entry.type;
  if (getActiveSessionId() !== sessionId || type === undefined) return;
  if (type === "directory") await selectDir(entry.path);
  else await (type === "other" ? refuseSpecialFile(type, entry) : openByName(sessionId, entry));
}

/** Opens a file of the active session without looking at its content. */
async function openByName(sessionId: string, entry: RemoteFileEntry): Promise<void> {
  const action = getSftpFileAction(entry.name);
  if (action === "extract") openExtractDialog(entry);
  else if (action === "edit") await openFile(entry.path, entry.name);
  else if (action === "preview") await openPreview(entry);
  else await downloadAndOpen(sessionId, entry);
}

/** Reading a pipe, a socket or a device might never end. Of a link that leads nowhere, the user has been told. */
function refuseSpecialFile(type: RemoteFileEntry["type"] | undefined, { name }: RemoteFileEntry): void {
  if (type === "other") notify("info", t("sftp.specialFile", { name }));
}

async function typeBehindLink(sessionId: string, path: string): Promise<RemoteFileEntry["type"] | undefined> {
  try {
    return (await window.zyravik.sftp.stat(sessionId, path)).type;
  } catch (error) {
    notifyFailure("sftp.openFailed", error);
    return undefined;
  }
}

/** Reads a file whose name does not tell its type. Undefined if it is no text, or too large. */
async function readText(sessionId: string, path: string): Promise<RemoteDocumentContent | undefined> {
  const { stat, readDocument } = window.zyravik.sftp;
  try {
    if ((await stat(sessionId, path)).size > SNIFF_MAX_BYTES) return undefined;
    const read = await readDocument(sessionId, path);
    return isLikelyTextContent(read.content) ? read : undefined;
  } catch {
    return undefined; // The download that follows reports what is wrong.
  }
}
