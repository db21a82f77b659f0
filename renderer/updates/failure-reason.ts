/** The first that fits is taken. The installer of an older version wrote the reason, and its words are all there is. */
const EXPLANATIONS: [RegExp, string][] = [
  [/Rollback failed|回滚失败/i, "回滚失败，安装目录可能不完整，请从官网重新下载安装包覆盖安装"],
  [/does not contain Zyravik\.exe/i, "更新包不完整（缺少程序文件），请到官网重新下载安装包"],
  [/Invalid package|ZIP 损坏|unsafe path|escapes extraction/i, "更新包已损坏，请到官网重新下载安装包"],
  [/ENOSPC|no space left|磁盘空间|not enough space/i, "磁盘空间不足"],
  [/EPERM|EACCES|permission denied|access is denied|权限/i, "没有写入权限（可能需要以管理员身份运行）"],
  [/EBUSY|resource busy|another process|被占用|正在使用/i, "文件被占用（可能有程序正在使用 Zyravik）"],
  [/ENOTDIR/i, "更新目录异常（路径被同名文件占用），重启后再试"],
  [/ENOENT|no such file or directory/i, "找不到更新文件（可能已被清理），请重试"],
  [/timeout|timed out|超时/i, "等待超时"],
];

/** Why the installer failed, in plain words. */
export function friendlyUpdateFailureReason(reason: unknown): string {
  const text = String(reason ?? "").trim();
  if (!text) return "未知原因";
  return EXPLANATIONS.find(([pattern]) => pattern.test(text))?.[1] ?? text;
}
