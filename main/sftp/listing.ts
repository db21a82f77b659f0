import { errorOfKind } from "../../bridge/error-kinds.ts";
import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { sshManager } from "../ssh/manager.ts";
import type { SftpListEntry } from "../ssh/protocol.ts";
import { forEachConcurrently } from "../utils/concurrently.ts";
import { mapDirectoryEntries } from "./entries.ts";

const MAX_LINK_READS = 8;
/**
 * About 64 KB per message. That size is efficient for the pipe to the page, and lets terminal output through in
 * between.
 */
const MAX_BATCH_LENGTH = 500;

const activeListings = new Map<string, { isCancelled: boolean }>();

export async function listDir(sessionId: string, path: string): Promise<RemoteFileEntry[]> {
  const entries = mapDirectoryEntries(path, await sshManager.sftpList(sessionId, path));
  await fillSymlinkTargets(sessionId, entries);
  return entries;
}

/** Delivers the entries in batches as they arrive, and completes after the last batch. */
export async function listDirStream(
  sessionId: string,
  path: string,
  requestId: string,
  onBatch: (entries: RemoteFileEntry[]) => unknown,
): Promise<void> {
  const key = `${sessionId}:${requestId}`;
  const listing = { isCancelled: false };
  activeListings.set(key, listing);

  const deliver = async (listed: SftpListEntry[]) => {
    for (let start = 0; start < listed.length; start += MAX_BATCH_LENGTH) {
      if (listing.isCancelled) throw errorOfKind("cancelled", "Listing cancelled");
      const entries = mapDirectoryEntries(path, listed.slice(start, start + MAX_BATCH_LENGTH));
      await fillSymlinkTargets(sessionId, entries);
      await onBatch(entries);
    }
  };
  let delivered = Promise.resolve();
  try {
    await sshManager.sftpListStream(sessionId, path, requestId, (listed) => {
      delivered = delivered.then(() => deliver(listed));
      return delivered.catch(() => {}); // Awaited below, unless the listing itself fails.
    });
    await delivered;
    if (listing.isCancelled) throw errorOfKind("cancelled", "Listing cancelled");
  } finally {
    listing.isCancelled = true;
    if (activeListings.get(key) === listing) activeListings.delete(key);
  }
}

export function cancelListDirStream(sessionId: string, requestId: string): void {
  const listing = activeListings.get(`${sessionId}:${requestId}`);
  if (listing) listing.isCancelled = true;
  sshManager.cancelSftpListStream(sessionId, requestId);
}

/** Sets the `target` of each symbolic link in `entries`. Never fails. */
export function fillSymlinkTargets(sessionId: string, entries: RemoteFileEntry[]): Promise<void> {
  const links = entries.filter(({ type }) => type === "symlink");
  return forEachConcurrently(links, MAX_LINK_READS, async (link) => {
    try {
      link.target = await sshManager.sftpReadlink(sessionId, link.path);
    } catch {
      // The link is shown without its target.
    }
  });
}
