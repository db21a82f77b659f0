import { coreFailure, errorOfKind } from "../../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../../bridge/records/transfers.ts";

/** The caller can read the source's size again and retry. */
export const sourceChanged = (text: string): Error => errorOfKind("changed", text);

/**
 * Fails if a source was rewritten while it was read, because the copy would have parts of both states. One that has only
 * grown, such as a log, is copied as it was. A time of 0 is unknown.
 */
export function assertNotRewritten(before: FileVersion, after: FileVersion): void {
  const isRewritten = after.size === before.size && before.mtime > 0 && after.mtime !== before.mtime;
  if (isRewritten || after.size < before.size) throw coreFailure("源文件在传输期间被改写", { kind: "changed" });
}
