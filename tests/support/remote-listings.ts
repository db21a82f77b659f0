import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { toEntryRow } from "../../main/sftp/entries.ts";
import type { StandInCore } from "./stand-in-core.ts";

/** A path that ends in "/" is a directory. */
export function remoteEntry(path: string, changes: Partial<RemoteFileEntry> = {}): RemoteFileEntry {
  const bare = path.replace(/\/$/, "");
  return {
    name: bare.slice(bare.lastIndexOf("/") + 1),
    path: bare,
    type: bare === path ? "file" : "directory",
    size: 0,
    sizeFormatted: "0 B",
    modifiedAt: 0,
    modifiedAtFormatted: "-",
    permissions: "-rw-r--r--",
    owner: "deploy",
    group: "www",
    ...changes,
  };
}

/** Lets a stand-in core list these paths, for every session. Each directory needs a path of its own. */
export function serveListings(core: StandInCore, paths: string[]): void {
  const list = (directory: string) => {
    const prefix = directory === "/" ? "/" : `${directory}/`;
    if (prefix !== "/" && !paths.includes(prefix)) return undefined;
    const isChild = (path: string) => path.startsWith(prefix) && /^[^/]+\/?$/.test(path.slice(prefix.length));
    return paths.filter(isChild).map((path) => remoteEntry(path));
  };
  core.handlers["sftp:list"] = (_sessionId: string, directory: string) =>
    list(directory) ?? Promise.reject(new Error("No such file"));
  core.handlers["sftp:list-stream"] = (_sessionId: string, directory: string, requestId: string) => {
    const entries = list(directory);
    if (!entries) return { ok: false, error: "No such file", errorCode: "not_found" };
    if (entries.length > 0) sendBatch(core, requestId, entries);
    return { ok: true };
  };
}

export function sendBatch(core: StandInCore, requestId: string, entries: RemoteFileEntry[]): void {
  core.emit("sftp:list-stream-batch", { requestId, rows: entries.map(toEntryRow) });
}

export const countListings = (core: StandInCore): number =>
  core.callsOf("sftp:list").length + core.callsOf("sftp:list-stream").length;
