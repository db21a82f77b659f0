import { create } from "zustand";
import type { ExtractOptions } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId, getCurrentPath, isConnected } from "../../remote-fs/active-session.ts";
import { loadDirForSession } from "../../remote-fs/load-directory.ts";
import { getParentPath, isInside } from "../../remote-fs/paths.ts";
import { getTree } from "../../remote-fs/tree-store.ts";
import { resolveTypedPath } from "../../remote-fs/typed-path.ts";
import { notify, notifyFailure, notifyWhile } from "../../state/notify.ts";
import { countChange } from "../../state/running-changes.ts";
import { t } from "../../texts/index.ts";

export interface RemoteArchive {
  sessionId: string;
  path: string;
  name: string;
}

/** The archive that the extract dialog asks about. */
export const useExtractStore = create<{ archive: RemoteArchive | null }>(() => ({ archive: null }));

/** Opens the dialog for an archive of the active session. */
export function openExtractDialog({ path, name }: Omit<RemoteArchive, "sessionId">): void {
  const sessionId = getActiveSessionId();
  if (sessionId) useExtractStore.setState({ archive: { sessionId, path, name } });
}

export const closeExtractDialog = (): void => useExtractStore.setState({ archive: null });

/** The dialog closes at once; the outcome is notified. */
export async function handleExtract(archive: RemoteArchive, typedDir: string, options: ExtractOptions): Promise<void> {
  closeExtractDialog();
  let targetDir: string;
  try {
    targetDir = resolveTypedPath(archive.sessionId, typedDir);
    const extraction = window.zyravik.sftp.extractArchive(archive.sessionId, archive.path, targetDir, options);
    await notifyWhile(t("sftp.extracting", { name: archive.name }), countChange(archive.sessionId, extraction));
  } catch (error) {
    return notifyFailure("sftp.extractFailed", error);
  }
  reloadListings(archive.sessionId, targetDir);
  notify("success", `${t("sftp.extractedTo")} ${targetDir}`);
}

/** A cached listing is shown without asking the server, so those in and above the target have to be read again too. */
function reloadListings(sessionId: string, target: string): void {
  if (!isConnected(sessionId)) return;
  const changed = [...getTree(sessionId).dirTreeCache.keys()].filter(
    (path) => path === target || path === getParentPath(target) || isInside(path, target),
  );
  for (const path of new Set([getCurrentPath(sessionId), "/", ...changed])) void loadDirForSession(sessionId, path);
}
