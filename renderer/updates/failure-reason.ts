import { translateCoreFailure } from "../texts/core-failure.ts";
import { type PlainTextKey, t } from "../texts/index.ts";

/** The first that fits is taken. The installer of an older version wrote the reason, and its words are all there is. */
const EXPLANATIONS: [RegExp, PlainTextKey][] = [
  [/Rollback failed|回滚失败/i, "updateMonitor.reasonRollbackFailed"],
  [/does not contain Zyravik\.exe/i, "updateMonitor.reasonIncomplete"],
  [/Invalid package|ZIP 损坏|unsafe path|escapes extraction/i, "updateMonitor.reasonDamaged"],
  [/ENOSPC|no space left|磁盘空间|not enough space/i, "updateMonitor.reasonDiskFull"],
  [/EPERM|EACCES|permission denied|access is denied|权限/i, "updateMonitor.reasonPermission"],
  [/EBUSY|resource busy|another process|被占用|正在使用/i, "updateMonitor.reasonInUse"],
  [/ENOTDIR/i, "updateMonitor.reasonNotDirectory"],
  [/ENOENT|no such file or directory/i, "updateMonitor.reasonMissing"],
  [/installer has ended/i, "updateMonitor.reasonInstallerGone"],
  [/aborted|ECONNRESET|ECONNREFUSED|ENOTFOUND|EAI_AGAIN|socket hang up/i, "updateMonitor.reasonConnection"],
  [/timeout|timed out|超时/i, "updateMonitor.reasonTimeout"],
];

/** Why a download or the installer failed, in plain words. */
export function friendlyUpdateFailureReason(reason: unknown): string {
  const text = String(reason ?? "").trim();
  if (!text) return t("updateMonitor.reasonUnknown");
  const key = EXPLANATIONS.find(([pattern]) => pattern.test(text))?.[1];
  return key ? t(key) : translateCoreFailure(text);
}
