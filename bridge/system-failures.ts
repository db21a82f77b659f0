import type { Sentence } from "./error-kinds.ts";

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
  ["EBUSY", "本机上的此文件正被其他程序使用: {}"],
  ["EADDRINUSE", "本机上的此端口正被其他程序使用: {}"],
]);

const STAGED_NAME = /[\\/]\.zyravik-[^\\/]*$/;

/** Gives nothing for any other failure. */
export function systemFailureSentence(error: unknown): Sentence | undefined {
  const { code, path, port } = (error ?? {}) as { code?: unknown; path?: unknown; port?: unknown };
  const text = TEXTS.get(code);
  if (!text) return undefined;
  if (code === "EADDRINUSE") return [text, `${port}`];
  // The user knows the folder, not the name under which something was being written there.
  if (typeof path === "string") return [text, path.replace(STAGED_NAME, "")];
  return code === "ENOSPC" ? ["本机磁盘空间不足"] : undefined; // a write that fails names no file
}
