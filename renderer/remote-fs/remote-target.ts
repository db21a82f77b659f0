import type { RemotePathInfo } from "../../bridge/records/transfers.ts";
import { t } from "../texts/index.ts";

const MAX_NAME_ATTEMPTS = 1000;

/** Fails for a path that could not be checked: taking it for free could overwrite it. */
export function remotePathExists(info: RemotePathInfo): boolean {
  if (info.kind === "inaccessible") throw new Error(info.error || t("fileConflict.checkTargetFailed"));
  return info.kind !== "missing";
}

export const remoteTargetExists = async (sessionId: string, path: string): Promise<boolean> =>
  remotePathExists(await window.zyravik.sftp.pathInfo(sessionId, path));

/** The first candidate that does not exist; attempts count from 0. */
export async function allocateAvailablePath(
  candidate: (attempt: number) => string,
  exists: (path: string) => Promise<boolean>,
): Promise<string> {
  for (let attempt = 0; attempt < MAX_NAME_ATTEMPTS; attempt++) {
    const path = candidate(attempt);
    if (!(await exists(path))) return path;
  }
  throw new Error(t("fileConflict.noAvailableName", { maxAttempts: MAX_NAME_ATTEMPTS }));
}
