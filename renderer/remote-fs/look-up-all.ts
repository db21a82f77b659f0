import type { RemoteFileEntry, RemotePathInfo } from "../../bridge/records/transfers.ts";
import { basename } from "./paths.ts";
import { readListing } from "./read-listing.ts";

/** Looked up one after another, many files would take minutes on a far server. */
const LOOKUPS_AT_ONCE = 50;
/** To read a directory that holds more takes longer than to look up the names. */
const MAX_ENTRIES_PER_NAME = 100;

/** Gives what is found for each item, in their order. It looks up the next ones only when the caller has come to them. */
export async function* lookUpAll<Item, Found>(
  items: readonly Item[],
  lookUp: (item: Item) => Promise<Found>,
): AsyncGenerator<Found> {
  for (let start = 0; start < items.length; start += LOOKUPS_AT_ONCE) {
    yield* await Promise.all(items.slice(start, start + LOOKUPS_AT_ONCE).map(lookUp));
  }
}

export type LookUp = (path: string) => Promise<RemotePathInfo>;

/** Returns what tells whether paths of a directory are taken. For many of them the directory is listed once. */
export async function lookUpIn(sessionId: string, directory: string, pathCount: number): Promise<LookUp> {
  const ask: LookUp = (path) => window.zyravik.sftp.pathInfo(sessionId, path);
  if (pathCount <= LOOKUPS_AT_ONCE) return ask;
  const listed = new Map<string, RemoteFileEntry>();
  const tooLarge = new AbortController();
  const takeEntries = (entries: RemoteFileEntry[]) => {
    for (const entry of entries) listed.set(entry.name, entry);
    if (listed.size > pathCount * MAX_ENTRIES_PER_NAME) tooLarge.abort();
  };
  try {
    await readListing(sessionId, directory, takeEntries, tooLarge.signal);
  } catch {
    return ask; // Also a directory that may not be read can have room for files.
  }
  const similar = new Set(listed.keys().map(foldName));
  return async (path) => {
    const name = basename(path);
    const entry = listed.get(name);
    if (entry) return { kind: entry.type, entry };
    return similar.has(foldName(name)) ? ask(path) : { kind: "missing" };
  };
}

/** Equal for names that some disk takes for the same one, because it ignores case or how accents are written. */
const foldName = (name: string): string => name.normalize("NFKD").toUpperCase();
