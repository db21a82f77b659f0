/** The thread that reads and writes small local files for a session. */
import { closeSync, fstatSync, openSync, readSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { parentPort } from "node:worker_threads";
import type { Failure } from "../../../../bridge/error-kinds.ts";
import { placeNewFileSync, versionOf } from "../../../utils/local-changes.ts";
import type { Bytes } from "../../protocol.ts";
import { failureOf } from "../error-text.ts";
import { assertNotRewritten, sourceChanged } from "./source-changed.ts";

/**
 * `size` fixes how many bytes a read returns. With `hasListedSize`, a file of another size fails
 * instead.
 */
export type SmallFileTask =
  | { type: "read"; path: string; size: number; hasListedSize?: boolean }
  | { type: "write"; path: string; bytes: Bytes; mode?: number; mtime?: number; destinationPath?: string };

/** `result` is the content of a file that was read. */
export type SmallFileOutcome = { result?: Bytes } | { failure: Failure };

// The answer has one outcome for each task, at the same index, because `SmallFiles` matches them
// by position alone.
parentPort?.on("message", (tasks: SmallFileTask[]) => {
  const outcomes = tasks.map(carryOut);
  // Contents that were read move to the other thread instead of being copied. Writes and failures
  // have no buffer to move.
  const buffers = outcomes.flatMap((outcome) => ("result" in outcome && outcome.result ? [outcome.result.buffer] : []));
  parentPort?.postMessage(outcomes, buffers);
});

function carryOut(task: SmallFileTask): SmallFileOutcome {
  // One failing file becomes a `failure` outcome here, so the other tasks of the batch still run
  // and get their answers.
  try {
    if (task.type === "read") return { result: read(task) };
    write(task);
    return {};
  } catch (error) {
    return { failure: failureOf(error) };
  }
}

function read({ path, size, hasListedSize }: SmallFileTask & { type: "read" }): Bytes {
  const bytes = new Uint8Array(size);
  const file = openSync(path, "r");
  try {
    const opened = fstatSync(file);
    if (hasListedSize && opened.size !== size) throw sourceChanged("The local file has another size by now");
    // A read may return less than asked for: with a size of 10 and a first read of 6, the next
    // asks for 4 at offset 6. A size of 0 skips the loop.
    for (let done = 0; done < size; ) {
      const count = readSync(file, bytes, done, size - done, done);
      if (count === 0) throw sourceChanged("The local file became shorter while it was read");
      done += count;
    }
    // A file that has only grown passes, and its first `size` bytes are returned.
    assertNotRewritten(versionOf(opened), versionOf(fstatSync(file)));
    return bytes;
  } finally {
    closeSync(file);
  }
}

function write({ path, bytes, mode = 0o666, mtime = 0, destinationPath }: SmallFileTask & { type: "write" }): void {
  writeFileSync(path, bytes, { mode });
  if (statSync(path).size !== bytes.length) throw new Error("The local file is not as long as what was written");
  if (mtime > 0) {
    try {
      utimesSync(path, new Date(), mtime);
    } catch {} // A later incremental transfer would move the file again, but nothing is lost.
  }
  // The file gets its final path last, so a failed or short write never reaches the destination.
  if (destinationPath !== undefined) placeNewFileSync(path, destinationPath);
}
