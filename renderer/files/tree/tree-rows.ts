import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { type DirectoryTree, isDirectory } from "../../remote-fs/tree-store.ts";
import { NONE } from "../../state/remote-files.ts";
import { byName, createSorter } from "../sort-entries.ts";

type Entries = readonly RemoteFileEntry[];

export interface TreeRow {
  entry: RemoteFileEntry;
  depth: number;
  isOpen: boolean;
}

const ROOT: RemoteFileEntry = {
  name: "/",
  path: "/",
  type: "directory",
  size: 0,
  sizeFormatted: "-",
  modifiedAt: 0,
  modifiedAtFormatted: "-",
  permissions: "-",
  owner: "-",
  group: "-",
};

/**
 * Makes the function that lists one tree's items from top to bottom: under an open directory its subdirectories, then
 * its other entries. It sorts a directory again only when that has changed.
 */
export function createTreeFlattener() {
  const sorters = new Map<string, (entries: Entries) => Entries>();
  const sorted = (key: string, entries: Entries) => {
    const sort = sorters.get(key) ?? createSorter(byName);
    sorters.set(key, sort);
    return sort(entries);
  };

  return ({ dirTreeCache, expandedDirs }: DirectoryTree, listingOf: (path: string) => Entries): TreeRow[] => {
    const rows: TreeRow[] = [];
    const addDirectory = (directory: RemoteFileEntry, depth: number) => {
      const { path } = directory;
      const isOpen = expandedDirs.has(path);
      rows.push({ entry: directory, depth, isOpen });
      if (!isOpen) return;
      for (const child of sorted(`d:${path}`, dirTreeCache.get(path) ?? NONE)) {
        // A server may list an entry that leads back to its own directory.
        if (child.path.length > path.length) addDirectory(child, depth + 1);
      }
      for (const entry of sorted(`f:${path}`, listingOf(path))) {
        if (!isDirectory(entry)) rows.push({ entry, depth: depth + 1, isOpen: false });
      }
    };
    addDirectory(ROOT, 0);
    return rows;
  };
}
