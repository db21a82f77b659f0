import path from "node:path/posix";
import { coreFailure, kindOf } from "../../bridge/error-kinds.ts";
import type { WorkItem } from "../../bridge/records/server-work.ts";
import { requireRemotePathInfo } from "./path-info.ts";
import { keyOnServer } from "./remote-changes.ts";
import { settledEntry } from "./settled-entry.ts";

const MAX_ATTEMPTS = 1000;

/** A dot at the start of a name begins no extension. */
function splitExtension(name: string): [base: string, extension: string] {
  const dot = name.lastIndexOf(".");
  return dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ""];
}

/** "a_copy.txt", then "a_copy2.txt", and so on. */
export const copyNames =
  (suffix = "_copy") =>
  (name: string, attempt: number): string => {
    const [base, extension] = splitExtension(name);
    return `${base}${suffix}${attempt === 0 ? "" : attempt + 1}${extension}`;
  };

/** "a.txt.tar.gz", then "a_1.tar.gz", and so on. */
export const archiveName = (name: string, attempt: number): string =>
  attempt === 0 ? `${name}.tar.gz` : `${splitExtension(name)[0]}_${attempt}.tar.gz`;

/** The names that are about to be taken. */
const reserved = new Set<string>();

/** The name that each item has got, or was about to get. */
const chosen = new WeakMap<WorkItem, string>();

/** Puts the item under the first free name that `makeName` derives from that of its target, and returns its path. */
export async function putUnderFreeName(
  sessionId: string,
  item: WorkItem,
  makeName: (name: string, attempt: number) => string,
  put: (target: string) => Promise<string | undefined>,
): Promise<{ target: string; remark: string | undefined }> {
  const wanted = item.target ?? item.path;
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const target = path.join(path.dirname(wanted), makeName(path.basename(wanted), attempt));
    const key = keyOnServer(sessionId, target);
    if (reserved.has(key)) continue;
    reserved.add(key);
    try {
      if ((await requireRemotePathInfo(sessionId, target)).kind !== "missing") continue;
      chosen.set(item, target);
      return { target, remark: await put(target) };
    } catch (error) {
      if (kindOf(error) !== "target-changed") throw error; // Somebody else has taken the name.
    } finally {
      reserved.delete(key);
    }
  }
  throw coreFailure("目标路径已存在: {}", { values: [wanted] });
}

/** For an item whose answer was lost. */
export async function isUnderFreeName(sessionId: string, item: WorkItem): Promise<boolean> {
  const target = chosen.get(item);
  return target !== undefined && (await settledEntry(sessionId, target)) !== undefined;
}
