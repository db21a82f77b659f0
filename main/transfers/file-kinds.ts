import { coreFailure } from "../../bridge/error-kinds.ts";
import type { SftpAttrs } from "../ssh/protocol.ts";

const FILE_TYPE_BITS = 0o170000;

/** A file whose type the server does not report is taken for a regular file. */
export const isRegularFile = ({ isFile, mode }: SftpAttrs): boolean => isFile || (mode & FILE_TYPE_BITS) === 0;

/** Expects the attributes of a link's target. A pipe or a device has the size 0, and would arrive as an empty file. */
export function assertDownloadable(source: SftpAttrs): void {
  if (source.isDirectory) throw coreFailure("不支持下载指向目录的符号链接");
  if (!isRegularFile(source)) throw coreFailure("不支持下载特殊文件");
}
