import { randomUUID } from "node:crypto";
import type { SftpListEntry } from "./protocol.ts";
import { REQUEST_TIMEOUT_MS, type SessionRequests } from "./requests.ts";
import { type MessageRoutes, post, type SessionTable } from "./session-table.ts";
import { toListEntry } from "./sftp-attrs.ts";

/** How long a running listing may be silent. */
const SFTP_LIST_STALL_TIMEOUT_MS = 10_000;

/** May return a promise. The next batches arrive when it has settled. */
type OnBatch = (entries: SftpListEntry[]) => unknown;

interface Listing {
  onBatch: OnBatch;
  /** The number of batches that are being processed. */
  openBatches: number;
}

/** Lists remote directories. Entries are passed on while others still arrive. */
export function createListings(table: SessionTable, requests: SessionRequests) {
  const listings = new Map<string, Listing>();
  const keyOf = (sessionId: string, streamId: string) => `${sessionId}:${streamId}`;

  async function list(
    sessionId: string,
    path: string,
    { streamId, stallTimeoutMs, onBatch }: { streamId: string; stallTimeoutMs: number; onBatch: OnBatch },
  ): Promise<void> {
    const key = keyOf(sessionId, streamId);
    const link = table.requireConnected(sessionId);
    const listing = { onBatch, openBatches: 0 };
    listings.set(key, listing);
    try {
      await requests.send(sessionId, { type: "sftp-list-stream", path, streamId }, stallTimeoutMs);
    } catch (error) {
      post(link, { type: "sftp-list-stream-cancel", streamId }); // After a timeout, the listing would otherwise go on.
      throw error;
    } finally {
      if (listings.get(key) === listing) listings.delete(key);
    }
  }

  function cancelSftpListStream(sessionId: string, streamId: string): void {
    listings.delete(keyOf(sessionId, streamId));
    const link = table.get(sessionId);
    if (link) post(link, { type: "sftp-list-stream-cancel", streamId });
  }

  /**
   * Lists a directory without holding it in memory as a whole. If `onEntries` throws an error, the listing ends with
   * that.
   */
  async function sftpListEach(
    sessionId: string,
    path: string,
    onEntries: (entries: SftpListEntry[]) => void,
  ): Promise<void> {
    const streamId = randomUUID();
    let failure: unknown;
    const onBatch = (entries: SftpListEntry[]) => {
      try {
        onEntries(entries);
      } catch (error) {
        failure = error;
        cancelSftpListStream(sessionId, streamId);
      }
    };
    await list(sessionId, path, { streamId, stallTimeoutMs: REQUEST_TIMEOUT_MS, onBatch }).catch((error) => {
      throw failure ?? error;
    });
    if (failure) throw failure;
  }

  const operations = {
    sftpListStream: (sessionId: string, path: string, streamId: string, onBatch: OnBatch): Promise<void> =>
      list(sessionId, path, { streamId, stallTimeoutMs: SFTP_LIST_STALL_TIMEOUT_MS, onBatch }),

    sftpListEach,

    async sftpList(sessionId: string, path: string): Promise<SftpListEntry[]> {
      const batches: SftpListEntry[][] = [];
      await sftpListEach(sessionId, path, (entries) => void batches.push(entries));
      return batches.flat();
    },

    cancelSftpListStream,
  };

  const routes = {
    async "sftp-list-batch"({ id, streamId, rows }, { sessionId }) {
      const listing = listings.get(keyOf(sessionId, streamId));
      if (!listing) return;
      listing.openBatches += 1;
      requests.suspendTimeout(id); // The server is not at fault while a batch is being processed.
      try {
        await listing.onBatch(rows.map(toListEntry));
      } finally {
        listing.openBatches -= 1;
        if (listing.openBatches === 0) requests.touch(id);
      }
    },
  } satisfies Partial<MessageRoutes>;

  return { operations, routes };
}
