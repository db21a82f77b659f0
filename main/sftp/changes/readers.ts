import path from "node:path/posix";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { isOnSameServer } from "../repairs.ts";

interface Reader {
  sessionId: string;
  path: string;
}

const readers = new Set<Reader>();

/** Runs a copy or the like, during which nothing that it reads is deleted, replaced or moved by another operation. */
export async function whileReading<Result>(
  sessionId: string,
  source: string,
  read: () => Promise<Result>,
): Promise<Result> {
  const reader = { sessionId, path: source };
  readers.add(reader);
  try {
    return await read();
  } finally {
    readers.delete(reader);
  }
}

/** Call this before a path is deleted, replaced or moved. */
export function assertUnread(sessionId: string, target: string): void {
  const reader = [...readers].find(
    (one) => isOnSameServer(one, sessionId) && (isWithin(one.path, target) || isWithin(target, one.path)),
  );
  if (reader) throw coreFailure("正在复制或压缩，请在完成后再试: {}", { values: [reader.path] });
}

/** Whether a path is a directory or lies in it, as far as the names tell. */
export function isWithin(target: string, directory: string): boolean {
  const [inner, outer] = [target, directory].map((it) => path.resolve("/", it)) as [string, string];
  return `${inner}/`.startsWith(outer === "/" ? "/" : `${outer}/`);
}
