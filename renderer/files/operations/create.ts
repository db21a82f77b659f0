import { kindOf } from "../../../bridge/error-kinds.ts";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { basename, joinSftpPath } from "../../remote-fs/paths.ts";
import { notify, notifyFailure, notifyWhile } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";
import { acceptTypedName } from "./names.ts";
import { confirmChange } from "./outcomes.ts";
import { ask } from "./questions.ts";
import { reloadDirectories, rememberPlace, showCreated } from "./show-changes.ts";

export async function createFolder(sessionId: string): Promise<void> {
  const directory = getCurrentPath(sessionId);
  const path = await askForPath(directory, t("sftp.inputFolderName"));
  if (!path) return;
  const goTo = rememberPlace(sessionId);
  const isCreated = await confirmChange(sessionId, {
    directory,
    runningText: t("sftp.creatingFile", { name: basename(path) }),
    request: window.zyravik.sftp.mkdir(sessionId, path),
    outcomeOf: (listed) => (listed.has(path) ? "applied" : "not-applied"),
    failureText: "sftp.createFolderFailed",
  });
  if (!isCreated) return;
  showCreated(sessionId, path, placeholder(path, "directory"));
  goTo(path);
  await reloadDirectories(sessionId, [directory]);
}

export async function createFile(sessionId: string): Promise<void> {
  const path = await askForPath(getCurrentPath(sessionId), t("sftp.inputFileName"));
  if (!path) return;
  const goTo = rememberPlace(sessionId);
  try {
    const creation = createEmptyFile(sessionId, path);
    const isCreated = await notifyWhile(t("sftp.creatingFile", { name: basename(path) }), creation);
    if (!isCreated) return notifyFailure("sftp.fileExists", basename(path));
    showCreated(sessionId, path, placeholder(path, "file"));
    goTo(path);
    notify("success", t("sftp.fileCreated"));
  } catch (error) {
    notifyFailure("sftp.createFileFailed", error);
  }
}

/** Returns false when there is such an entry already. */
const createEmptyFile = (sessionId: string, path: string): Promise<boolean> =>
  window.zyravik.sftp.writeFile(sessionId, path, "", true).then(
    () => true,
    (error) => (kindOf(error) === "target-changed" ? false : Promise.reject(error)),
  );

async function askForPath(directory: string, label: string): Promise<string | undefined> {
  const name = await ask.prompt(label);
  return name && acceptTypedName(name) ? joinSftpPath(directory, name.trim()) : undefined;
}

/** What the list shows for a new entry until its directory is listed again. */
const placeholder = (path: string, type: "file" | "directory"): RemoteFileEntry => ({
  name: basename(path),
  path,
  type,
  size: 0,
  sizeFormatted: "0",
  modifiedAt: Date.now(),
  modifiedAtFormatted: "",
  permissions: type === "directory" ? "drwxr-xr-x" : "-rw-r--r--",
  owner: "",
  group: "",
});
