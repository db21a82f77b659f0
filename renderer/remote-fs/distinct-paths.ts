import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";

/**
 * Names that are not UTF-8 arrive with U+FFFD for their bytes, so several can read the same, while rows, focus and
 * selection go by the path. The function returned gives each repeat within one listing a path of its own, under which
 * the server finds nothing, just as under the first.
 */
export function createDistinctPaths(): (entry: RemoteFileEntry) => RemoteFileEntry {
  const counts = new Map<string, number>();
  return (entry) => {
    if (!entry.name.includes("\uFFFD")) return entry;
    const count = counts.get(entry.path) ?? 0;
    counts.set(entry.path, count + 1);
    return count === 0 ? entry : { ...entry, path: `${entry.path}\uFFFD${count}` };
  };
}
