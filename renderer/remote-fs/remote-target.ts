import type { RemotePathInfo } from "../../bridge/records/transfers.ts";
import { t } from "../texts/index.ts";

/** Fails for a path that could not be checked: taking it for free could overwrite it. */
export function remotePathExists(info: RemotePathInfo): boolean {
  if (info.kind === "inaccessible") throw new Error(info.error || t("fileConflict.checkTargetFailed"));
  return info.kind !== "missing";
}
