import { Worker } from "node:worker_threads";
import { errorFrom } from "../../../../bridge/error-kinds.ts";
import type { Bytes } from "../../protocol.ts";
import type { MessageOf } from "../messages.ts";
import type { SmallFileOutcome, SmallFileTask } from "./small-files-thread.ts";

const IDLE_TIMEOUT_MS = 60_000;

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/**
 * Reads and writes whole local files on a thread of its own.
 *
 * For a small file, opening, reading and closing it through Node's thread pool takes the session's thread longer than
 * the rest of the transfer. The separate thread gets many files in one message and uses synchronous calls, so that a
 * slow drive does not hold up the session.
 */
export class SmallFiles {
  #thread: Worker | undefined;
  #tasks: SmallFileTask[] = [];
  /** Answers arrive in the same order. */
  readonly #waiting: Waiting[] = [];
  #idleTimer: NodeJS.Timeout | undefined;

  async read({ localPath, size, hasListedSize }: MessageOf<"sftp-put-small">) {
    const bytes = await this.#run<Bytes>({ type: "read", path: localPath, size, hasListedSize });
    return Buffer.from(bytes.buffer);
  }

  /** The bytes move to the other thread: nothing here may touch them afterwards. */
  async write(
    file: Pick<MessageOf<"sftp-get-small">, "localPath" | "mode" | "mtime" | "destinationPath">,
    bytes: Bytes,
  ) {
    const { localPath: path, mode, mtime, destinationPath } = file;
    await this.#run({ type: "write", path, bytes, mode, mtime, destinationPath });
  }

  #run<Result>(task: SmallFileTask): Promise<Result> {
    if (this.#tasks.length === 0) setImmediate(() => this.#send());
    this.#tasks.push(task);
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    this.#waiting.push({ resolve: resolve as Waiting["resolve"], reject });
    return promise;
  }

  #send(): void {
    if (this.#tasks.length === 0) return;
    clearTimeout(this.#idleTimer);
    this.#thread ??= this.#start();
    const written = this.#tasks.flatMap((task) => (task.type === "write" ? [task.bytes.buffer] : []));
    this.#thread.postMessage(this.#tasks, written);
    this.#tasks = [];
  }

  #start(): Worker {
    const thread = new Worker(new URL("./small-files-thread.ts", import.meta.url));
    thread.on("message", (outcomes: SmallFileOutcome[]) => {
      for (const outcome of outcomes) {
        const waiting = this.#waiting.shift();
        if ("failure" in outcome) waiting?.reject(errorFrom(outcome.failure));
        else waiting?.resolve(outcome.result);
      }
      if (this.#waiting.length === 0) this.#idleTimer = setTimeout(() => this.#end(), IDLE_TIMEOUT_MS).unref();
    });
    thread.on("error", (error: Error) => {
      this.#end();
      this.#tasks = [];
      for (const { reject } of this.#waiting.splice(0)) reject(error);
    });
    thread.unref();
    return thread;
  }

  #end(): void {
    void this.#thread?.terminate();
    this.#thread = undefined;
  }
}
