import { coreFailure, errorOfKind, kindOf } from "../../../../bridge/error-kinds.ts";
import type { FileVersion } from "../../../../bridge/records/transfers.ts";

/**
 * A source that changes while it is read is read once more, so that the copy has one state of it. Whatever happens then,
 * the copy is taken as it is: some files never stand still. Larger ones than this are taken so at once, because the
 * second attempt would take long, and a database or a disk image would change again.
 */
const MAX_REREAD_LENGTH = 16 * 1024 * 1024;

export const isReadOnce = (size: number): boolean => size > MAX_REREAD_LENGTH;

/** The caller can read the source's size again and retry. */
export const sourceChanged = (text: string): Error => errorOfKind("changed", text);

/**
 * Fails if a source was rewritten while it was read, because the copy would have parts of both states. One that has only
 * grown, such as a log, is copied as it was; this returns whether it has. A time of 0 is unknown.
 */
export function assertNotRewritten(before: FileVersion, after: FileVersion): boolean {
  const isRewritten = after.size === before.size && before.mtime > 0 && after.mtime !== before.mtime;
  if (isRewritten || after.size < before.size) throw coreFailure("源文件在传输期间被改写", { kind: "changed" });
  return after.size > before.size;
}

/** Returns whether the source has changed, in place of a failure if that is to be taken as it is. */
export const hasChanged = (check: Promise<unknown>, isTaken: boolean): Promise<boolean> =>
  check.then(
    (result) => result === true,
    (error) => (isTaken && kindOf(error) === "changed" ? true : Promise.reject(error)),
  );
