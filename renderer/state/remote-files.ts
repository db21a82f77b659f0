import type { StateCreator } from "zustand";
import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { withMember } from "./map-updates.ts";
import type { SftpState } from "./sftp-store.ts";

type PathsBySession = ReadonlyMap<string, readonly string[]>;

export interface RemoteFilesSlice {
  /** Listings by `listingKey`, in the order the core gave the entries. */
  fileCache: ReadonlyMap<string, readonly RemoteFileEntry[]>;
  /** Keys of listings that may be shown but not trusted: their load is under way, or ended before its end. */
  incompleteListings: ReadonlySet<string>;
  selectedFiles: PathsBySession;
  cutPaths: PathsBySession;
  copyPaths: PathsBySession;
  /** Bookmarked directories by connection id. */
  bookmarks: ReadonlyMap<string, readonly string[]>;
  setFiles(sessionId: string, path: string, entries: readonly RemoteFileEntry[], isComplete?: boolean): void;
  getFiles(sessionId: string, path: string): readonly RemoteFileEntry[];
  setSelectedFiles(sessionId: string, paths: readonly string[]): void;
  setCutPaths(sessionId: string, paths: readonly string[]): void;
  setCopyPaths(sessionId: string, paths: readonly string[]): void;
  setBookmarks(bookmarks: Readonly<Record<string, readonly string[]>>): void;
}

/** One empty list for all, so that a view that selects it is not drawn again. */
export const NONE: readonly never[] = [];

export const listingKey = (sessionId: string, path: string): string => `${sessionId}:${path}`;
export const isKeyOfSession = (sessionId: string, key: string): boolean => key.startsWith(listingKey(sessionId, ""));

const sameStringArray = (one: readonly string[], other: readonly string[]): boolean =>
  one.length === other.length && one.every((text, index) => text === other[index]);

export const remoteFilesSlice: StateCreator<SftpState, [], [], RemoteFilesSlice> = (set, get) => {
  const pathsSetter =
    (field: "selectedFiles" | "cutPaths" | "copyPaths") => (sessionId: string, paths: readonly string[]) => {
      const lists = get()[field];
      if (sameStringArray(lists.get(sessionId) ?? NONE, paths)) return;
      set({ [field]: new Map(lists).set(sessionId, paths) });
    };
  return {
    fileCache: new Map(),
    incompleteListings: new Set(),
    selectedFiles: new Map(),
    cutPaths: new Map(),
    copyPaths: new Map(),
    bookmarks: new Map(),
    setFiles: (sessionId, path, entries, isComplete = true) => {
      const key = listingKey(sessionId, path);
      set(({ fileCache, incompleteListings }) => ({
        fileCache: new Map(fileCache).set(key, entries),
        incompleteListings: withMember(incompleteListings, key, !isComplete),
      }));
    },
    getFiles: (sessionId, path) => get().fileCache.get(listingKey(sessionId, path)) ?? NONE,
    setSelectedFiles: pathsSetter("selectedFiles"),
    setCutPaths: pathsSetter("cutPaths"),
    setCopyPaths: pathsSetter("copyPaths"),
    setBookmarks: (bookmarks) =>
      set({ bookmarks: new Map(Object.entries(bookmarks).map(([id, paths]) => [id, [...paths]])) }),
  };
};
