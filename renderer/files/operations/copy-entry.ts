/*
 * Copies one remote entry for a batch and shows the result, and finds a free name beside an
 * existing path. Failures are thrown, for the batch to collect.
 */
import type { PathConflictPolicy } from "../../../bridge/records/transfers.ts";
import { basename, getParentPath, joinSftpPath } from "../../remote-fs/paths.ts";
import { allocateAvailablePath, remoteTargetExists } from "../../remote-fs/remote-target.ts";
import { t } from "../../texts/index.ts";
import type { Begin } from "./batches.ts";
import { notifyRemark } from "./outcomes.ts";
import { showCreated } from "./show-changes.ts";

export async function copyEntry(
  sessionId: string,
  source: string,
  target: string,
  policy: PathConflictPolicy,
  begin: Begin,
): Promise<void> {
  // Looked up outside of `begin`, since it changes nothing: until the copy starts, the path still
  // counts as left to do.
  const info = await window.zyravik.sftp.pathInfo(sessionId, source);
  if (info.kind === "inaccessible") throw new Error(info.error);
  if (info.kind === "missing") throw new Error(t("sftp.remoteSourceMissing", { path: source }));
  // The copy request has to be told whether it is a folder, so the lookup cannot be skipped.
  const isFolder = info.kind === "directory";
  notifyRemark(await begin(() => window.zyravik.sftp.copy(sessionId, source, target, isFolder, policy)));
  // Reached only after the copy has succeeded; the entry passed on is that of the source.
  showCreated(sessionId, target, info.entry);
}

/** The first free path beside `path`, among the names that `makeName` derives from its name. */
export const findFreePathBeside = (
  sessionId: string,
  path: string,
  makeName: (name: string, attempt: number) => string,
): Promise<string> =>
  allocateAvailablePath(
    (attempt) => joinSftpPath(getParentPath(path), makeName(basename(path), attempt)),
    (candidate) => remoteTargetExists(sessionId, candidate),
  );
