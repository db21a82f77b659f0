import type { FileEntryWithStats, SFTPWrapper } from "ssh2";
import { coreFailure, errorOfKind } from "../../../bridge/error-kinds.ts";
import type { SftpListRow } from "../protocol.ts";
import { call } from "./call.ts";
import { failureOf } from "./error-text.ts";
import { Flow } from "./flow.ts";
import type { Line, LineWindow } from "./line-window.ts";
import { type Handlers, type MessageOf, post } from "./messages.ts";
import type { SftpLanes } from "./sftp-lanes.ts";
import { postSftpError } from "./sftp-requests.ts";

/**
 * How many requests for further entries are in flight. A server answers each with only about a hundred entries, so a
 * far server would be slow with one request at a time. Each answer that is not the last adds one more, so a large
 * directory soon has many in flight, and a small one has few.
 */
const FIRST_READERS = 8;
const MAX_READERS = 48;
const END_OF_FILE = 1;
/** The first entries are sent to the core at once, later ones in batches. */
const BATCH_INTERVAL_MS = 50;
const MAX_BATCH_SIZE = 1024 * 1024;

/** Twice the size of the largest folders that the page can show. */
const MAX_ENTRIES = 2_000_000;
/** Counted in characters, for all entries together. */
const MAX_NAMES_LENGTH = 400_000_000;
/** No real file system has longer names, and a window that has to show a few hundred of them would freeze. */
const MAX_NAME_LENGTH = 4096;
/** The owner and the group are in the first part of the line. */
const MAX_LONGNAME_LENGTH = 120;
/** About how much memory an entry takes besides its texts. */
const ROW_SIZE = 100;

/** The usual length of an answer, which has about a hundred entries. */
const ANSWER_LENGTH = 12 * 1024;

export function listings(lanes: SftpLanes, line: Line): Handlers<"sftp-list-stream" | "sftp-list-stream-cancel"> {
  const streams = new Map<string, AbortController>();

  async function stream({ id, path, streamId }: MessageOf<"sftp-list-stream">): Promise<void> {
    const stop = new AbortController();
    streams.set(streamId, stop);
    const flow = new Flow();
    let batch: SftpListRow[] = [];
    let batchSize = 0;
    let sentAt = Number.NEGATIVE_INFINITY;
    let entryCount = 0;
    let namesLength = 0;
    const send = () => {
      if (batch.length > 0) flow.send({ type: "sftp-list-batch", id, streamId, rows: batch }, batchSize);
      batch = [];
      batchSize = 0;
      sentAt = performance.now();
    };
    const take = async (rows: SftpListRow[]) => {
      stop.signal.throwIfAborted();
      for (const row of rows) {
        if (row[0].length > MAX_NAME_LENGTH) {
          throw coreFailure("服务器的文件服务应答有误: {}", { values: [`${row[0].slice(0, 50)}…`] });
        }
        const length = row[0].length + row[1].length;
        namesLength += length;
        batchSize += length + ROW_SIZE;
        batch.push(row);
      }
      entryCount += rows.length;
      if (entryCount > MAX_ENTRIES || namesLength > MAX_NAMES_LENGTH) {
        throw coreFailure("文件夹的内容过多，无法列出", { kind: "too-large" });
      }
      if (performance.now() - sentAt > BATCH_INTERVAL_MS || batchSize > MAX_BATCH_SIZE) send();
      await flow.waitForRoom();
    };
    try {
      await lanes.request((sftp, noteAnswer) => {
        const takeNext = (rows: SftpListRow[]) => {
          noteAnswer();
          return take(rows);
        };
        return readDirectory(sftp, path, takeNext, line.down);
      });
      stop.signal.throwIfAborted();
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
    "sftp-list-stream": stream,
    "sftp-list-stream-cancel": ({ streamId }) =>
      streams.get(streamId)?.abort(errorOfKind("cancelled", "Listing cancelled")),
  };
}

function toRow({ filename, longname, attrs }: FileEntryWithStats): SftpListRow {
  const { size = 0, mode = 0, uid = 0, gid = 0, mtime = 0 } = attrs;
  return [filename, longname.slice(0, MAX_LONGNAME_LENGTH), size, mode, uid, gid, mtime];
}

async function readDirectory(
  sftp: SFTPWrapper,
  path: string,
  onRows: (rows: SftpListRow[]) => Promise<void>,
  window: LineWindow,
): Promise<void> {
  const directory = await call<Buffer>((done) => sftp.opendir(path, done));
  const readers: Promise<void>[] = [];
  let end: unknown;
  const readUntilEnd = async (isFirst = false) => {
    for (let mayWait = !isFirst; end === undefined; mayWait = true) {
      // The first requests do not wait, so that a small directory appears at once. The others do, so that a large one
      // does not occupy a slow line for seconds.
      const noteAnswer = mayWait ? await window.enter(ANSWER_LENGTH) : window.begin(ANSWER_LENGTH);
      try {
        const entries = await call<FileEntryWithStats[]>((done) => sftp.readdir(directory, done)).finally(noteAnswer);
        // A directory in an object store may list itself as an entry without a name. Its path would be that of the
        // directory.
        await onRows(entries.filter(({ filename }) => filename !== "").map(toRow)).catch((error) => {
          end = error; // This failure counts even if another reader has already reached the end of the directory.
          throw error;
        });
        if (readers.length < MAX_READERS) readers.push(readUntilEnd());
      } catch (error) {
        end ??= error;
      }
    }
  };
  for (let count = 0; count < FIRST_READERS; count++) readers.push(readUntilEnd(true));
  for (const reader of readers) await reader; // Further readers may be added while this waits.
  sftp.close(directory, () => {});
  if ((end as { code?: number }).code !== END_OF_FILE) throw end;
}
