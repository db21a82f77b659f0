import type { Sentence } from "./error-kinds.ts";

/** Errors of Linux for which Node.js has no name, by their numbers. */
const EDQUOT = -122;
/** What the file was on is a share that has been taken away or replaced. */
const ESTALE = -116;

/** What the user is told of a failure of this computer's own files and ports, in place of the system's words. */
const TEXTS = new Map<unknown, string>([
  ["ENOENT", "本机上没有此文件或文件夹: {}"],
  ["EEXIST", "本机上已有同名的文件或文件夹: {}"],
  ["ENOTDIR", "本机上的此路径不是文件夹: {}"],
  ["EISDIR", "本机上的此路径是文件夹: {}"],
  ["ENOTEMPTY", "本机上的此文件夹不是空的: {}"],
  ["EACCES", "在本机上没有权限访问: {}"],
  ["EPERM", "在本机上没有权限访问: {}"],
  ["EROFS", "本机上的此位置只能读取: {}"],
  ["ENAMETOOLONG", "名称对本机来说过长: {}"],
  ["ENOSPC", "本机磁盘空间不足: {}"],
  [EDQUOT, "本机磁盘配额已用完: {}"],
  [ESTALE, "本机上没有此文件或文件夹: {}"],
  ["EBUSY", "本机上的此文件正被其他程序使用: {}"],
  ["EADDRINUSE", "本机上的此端口正被其他程序使用: {}"],
]);

/** On Linux the ports below 1024 are for administrators, and Windows reserves whole ranges. */
const REFUSED_PORT = "本机不允许使用此端口: {}";

/** A write that fails names no file. */
const TEXTS_WITHOUT_PATH = new Map<unknown, string>([
  ["ENOSPC", "本机磁盘空间不足"],
  [EDQUOT, "本机磁盘配额已用完"],
]);

const STAGED_NAME = /[\\/]\.zyravik-[^\\/]*$/;

/** Gives nothing for any other failure. */
export function systemFailureSentence(error: unknown): Sentence | undefined {
  type Details = Partial<Record<"code" | "errno" | "path" | "port" | "syscall", unknown>>;
  const { code, errno, path, port, syscall } = (error ?? {}) as Details;
  const name = TEXTS.has(errno) ? errno : code;
  const text = TEXTS.get(name);
  if (!text) return undefined;
  if (code === "EADDRINUSE") return [text, `${port}`];
  if (code === "EACCES" && syscall === "listen") return [REFUSED_PORT, `${port}`];
  // The user knows the folder, not the name under which something was being written there.
  if (typeof path === "string") return [text, path.replace(STAGED_NAME, "")];
  const pathless = TEXTS_WITHOUT_PATH.get(name);
  return pathless === undefined ? undefined : [pathless];
}
