import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { listingKey } from "../state/remote-files.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { getTree, setTreeEntry } from "./tree-store.ts";

type Listing = readonly RemoteFileEntry[];

/** Whether anything of a directory is cached, if only its first entries. */
export const hasListing = (sessionId: string, path: string): boolean =>
  useSftpStore.getState().fileCache.has(listingKey(sessionId, path));

/** Whether a directory can be shown without asking the server. */
export const hasCompleteListing = (sessionId: string, path: string): boolean =>
  hasListing(sessionId, path) && !useSftpStore.getState().incompleteListings.has(listingKey(sessionId, path));

/** Caches the whole listing of a directory, for the list and for the tree. */
export function storeListing(sessionId: string, path: string, listing: Listing): void {
  useSftpStore.getState().setFiles(sessionId, path, listing);
  setTreeEntry(sessionId, path, listing);
}

/** Shows a change at once in the list and the tree, as far as they hold the directory. */
export function patchListing(sessionId: string, path: string, change: (listing: Listing) => Listing): void {
  const { getFiles, setFiles } = useSftpStore.getState();
  if (hasListing(sessionId, path)) {
    setFiles(sessionId, path, change(getFiles(sessionId, path)), hasCompleteListing(sessionId, path));
  }
  const subdirectories = getTree(sessionId).dirTreeCache.get(path);
  if (subdirectories) setTreeEntry(sessionId, path, change(subdirectories));
}
