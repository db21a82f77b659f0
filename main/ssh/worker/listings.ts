import type { FileEntryWithStats, SFTPWrapper } from "ssh2";
import { errorOfKind } from "../../../bridge/error-kinds.ts";
import type { SftpListEntry, SftpListRow } from "../protocol.ts";
import { toListEntry } from "../sftp-attrs.ts";
import { call } from "./call.ts";
import { failureOf } from "./error-text.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import type { SftpLanes } from "./sftp-lanes.ts";
import { postSftpError } from "./sftp-requests.ts";

/**
 * The server answers with a hundred names at a time; far away each answer would cost a round trip. A folder that goes
 * on gets more and more readers, a small one does with a few.
 */
const FIRST_READERS = 8;
const MAX_READERS = 48;
const END_OF_FILE = 1;
/** The first names go out at once, later ones together. */
const BATCH_INTERVAL_MS = 50;

export function listings(lanes: SftpLanes): Handlers<"sftp-list" | "sftp-list-stream" | "sftp-list-stream-cancel"> {
  const streams = new Map<string, AbortController>();

  async function list({ id, path }: MessageOf<"sftp-list">): Promise<void> {
    try {
      const all: SftpListEntry[] = [];
      await lanes.request((sftp) => readDirectory(sftp, path, (rows) => all.push(...rows.map(toListEntry))));
      post({ type: "sftp-result", id, result: all });
    } catch (error) {
      postSftpError(id, error);
    }
  }

  async function stream({ id, path, streamId }: MessageOf<"sftp-list-stream">): Promise<void> {
    const stop = new AbortController();
    streams.set(streamId, stop);
    let batch: SftpListRow[] = [];
    let sentAt = Number.NEGATIVE_INFINITY;
    const send = () => {
      if (batch.length > 0) post({ type: "sftp-list-batch", id, streamId, rows: batch });
      batch = [];
      sentAt = performance.now();
    };
    try {
      await lanes.request((sftp) =>
        readDirectory(sftp, path, (rows) => {
          stop.signal.throwIfAborted();
          batch.push(...rows);
          if (performance.now() - sentAt > BATCH_INTERVAL_MS) send();
        }),
      );
      send();
      post({ type: "sftp-result", id });
    } catch (error) {
      if (stop.signal.aborted) post({ type: "sftp-error", id, ...failureOf(stop.signal.reason) });
      else postSftpError(id, error);
    } finally {
      if (streams.get(streamId) === stop) streams.delete(streamId);
    }
  }

  return {
    "sftp-list": list,
    "sftp-list-stream": stream,
    "sftp-list-stream-cancel": ({ streamId }) =>
      streams.get(streamId)?.abort(errorOfKind("cancelled", "Listing cancelled")),
  };
}

function toRow({ filename, longname, attrs }: FileEntryWithStats): SftpListRow {
  const { size = 0, mode = 0, uid = 0, gid = 0, mtime = 0 } = attrs;
  return [filename, longname, size, mode, uid, gid, mtime];
}

async function readDirectory(sftp: SFTPWrapper, path: string, onRows: (rows: SftpListRow[]) => void): Promise<void> {
  const directory = await call<Buffer>((done) => sftp.opendir(path, done));
  const readers: Promise<void>[] = [];
  let end: unknown;
  const readUntilEnd = async () => {
    while (end === undefined) {
      try {
        const entries = await call<FileEntryWithStats[]>((done) => sftp.readdir(directory, done));
        onRows(entries.map(toRow));
        if (readers.length < MAX_READERS) readers.push(readUntilEnd());
      } catch (error) {
        end ??= error;
      }
    }
  };
  for (let count = 0; count < FIRST_READERS; count++) readers.push(readUntilEnd());
  for (const reader of readers) await reader; // More may join meanwhile.
  sftp.close(directory, () => {});
  if ((end as { code?: number }).code !== END_OF_FILE) throw end;
}
