export interface VersionNote {
  version: string;
  /** False until the release is published; such notes are never shown. */
  released?: boolean;
  /** One sentence of plain text for each change that a user notices. */
  items: string[];
}

/** Newest first. */
const VERSION_NOTES: VersionNote[] = [
  {
    version: "0.1.0",
    items: [
      "连接：按文件夹整理 SSH 和远程桌面连接，密码加密保存在凭据库中。",
      "终端：在多个标签页中同时工作，断线后自动重连，常用命令一键发送。",
      "文件管理：浏览、编辑远程文件，上传和下载可以暂停、续传。",
      "监控：随时查看服务器的 CPU、内存、网络、磁盘和进程。",
      "更新：在应用内安装经过签名的新版本，失败时自动回滚，配置不受影响。",
    ],
  },
];

/** Negative when `a` is older. Unlike the core's order, every part counts, and one that is no plain number is 0. */
export function compareVersion(a: string, b: string): number {
  const numbersOf = (version: string) => version.split(".").map((part) => (/^\d+$/.test(part) ? Number(part) : 0));
  const [first, second] = [numbersOf(a), numbersOf(b)];
  const length = Math.max(first.length, second.length);
  return Array.from({ length }, (_, index) => (first[index] ?? 0) - (second[index] ?? 0)).find(Boolean) ?? 0;
}

/** The published notes that are newer than a version, oldest first. */
export function notesAfterVersion(fromVersion: string | undefined, notes = VERSION_NOTES): VersionNote[] {
  if (!fromVersion) return [];
  return notes
    .filter(({ version, released }) => released !== false && compareVersion(version, fromVersion) > 0)
    .sort((one, other) => compareVersion(one.version, other.version));
}
