import type { SftpListEntry } from "./protocol.ts";
import type { SessionRequests } from "./requests.ts";
import { type MessageRoutes, post, type SessionTable } from "./session-table.ts";
import { toListEntry } from "./sftp-attrs.ts";

/** Longest silence of a running listing. */
const SFTP_LIST_STALL_TIMEOUT_MS = 10_000;

type OnBatch = (entries: SftpListEntry[]) => void;

/** Folders that are shown while their entries still arrive. */
export function createListings(table: SessionTable, requests: SessionRequests) {
  const batchCallbacks = new Map<string, OnBatch>();
  const keyOf = (sessionId: string, streamId: string) => `${sessionId}:${streamId}`;

  const operations = {
    async sftpListStream(sessionId: string, path: string, streamId: string, onBatch: OnBatch): Promise<void> {
      const key = keyOf(sessionId, streamId);
      table.requireConnected(sessionId);
      batchCallbacks.set(key, onBatch);
      try {
        await requests.send(sessionId, { type: "sftp-list-stream", path, streamId }, SFTP_LIST_STALL_TIMEOUT_MS);
      } finally {
        if (batchCallbacks.get(key) === onBatch) batchCallbacks.delete(key);
      }
    },

    cancelSftpListStream(sessionId: string, streamId: string): void {
      batchCallbacks.delete(keyOf(sessionId, streamId));
      const connection = table.get(sessionId);
      if (connection) post(connection, { type: "sftp-list-stream-cancel", streamId });
    },
  };

  const routes = {
    "sftp-list-batch": ({ id, streamId, rows }, { sessionId }) => {
      requests.touch(id);
      batchCallbacks.get(keyOf(sessionId, streamId))?.(rows.map(toListEntry));
    },
  } satisfies Partial<MessageRoutes>;

  return { operations, routes };
}
