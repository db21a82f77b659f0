import { getCompileCacheDir } from "node:module";
import { dirname } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { Worker } from "node:worker_threads";
import { debugLog } from "../utils/logs.ts";
import type { SshWorkerData } from "./protocol.ts";

const WORKER_PROGRAM = new URL("./worker/worker.ts", import.meta.url);
/** Long enough not to slow down the session or window that is just being opened. */
const PREPARE_AFTER_MS = 2000;
const GC_DELAY_MS = 5000;

/**
 * A thread that is started in advance for the next session, because loading the worker's code takes longer than a
 * nearby server takes to answer.
 */
let readyThread: Worker | undefined;

export function prepareWorkerThread(): void {
  setTimeout(() => {
    if (readyThread) return;
    const thread = createThread();
    thread.unref();
    const forget = () => {
      if (readyThread === thread) readyThread = undefined;
    };
    thread.once("error", forget).once("exit", forget);
    readyThread = thread;
  }, PREPARE_AFTER_MS).unref();
}

/**
 * For each running thread, a promise that resolves when it has ended. That is a little later than the end of its
 * session.
 */
const threads = new Set<Promise<void>>();

export const allWorkerThreadsEnded = () => Promise.all(threads);

/** Starts the thread that owns the session's connection. Its standard output and error output go to the debug log. */
export function startWorkerThread(data: SshWorkerData): Worker {
  const worker = readyThread ?? createThread();
  readyThread = undefined;
  worker.ref();
  worker.postMessage(data);
  prepareWorkerThread();

  const { sessionId } = data;
  worker.stderr.setEncoding("utf8").on("data", (text: string) => {
    process.stderr.write(`[worker-stderr] ${sessionId}: ${text.trim()}\n`);
    debugLog("ssh", `worker-stderr sessionId=${sessionId}: ${text.trim()}`);
  });
  worker.stdout.setEncoding("utf8").on("data", (text: string) => {
    if (text.trim()) debugLog("ssh", `worker-stdout sessionId=${sessionId}: ${text.trim()}`);
  });
  const ended = new Promise<void>((resolve) => worker.once("exit", resolve));
  threads.add(ended);
  void ended.then(() => {
    threads.delete(ended);
    scheduleGarbageCollection();
  });
  return worker;
}

let gcTimer: NodeJS.Timeout | undefined;

/**
 * The memory of ended threads, about 10 MB each, is released when this thread collects its garbage, which may not
 * happen for hours while it is idle. Collecting all garbage takes up to a quarter of a second, so it is done only when
 * no session is left.
 */
function scheduleGarbageCollection(): void {
  clearTimeout(gcTimer);
  gcTimer = setTimeout(() => {
    if (threads.size > 0) return;
    setFlagsFromString("--expose-gc");
    const collectGarbage: (options: object) => void = runInNewContext("gc");
    // The compile cache of later threads would be invalid if the flags differed from those at the start.
    setFlagsFromString("--no-expose-gc");
    collectGarbage({ type: "major", flavor: "last-resort" });
  }, GC_DELAY_MS).unref();
}

function createThread(): Worker {
  // Without the compile cache, each thread compiles the code again. That takes a third of its start-up time and 8 MB
  // for as long as it runs.
  const ownCache = getCompileCacheDir(); // A subdirectory of the configured one, named after the version of Node.js.
  const env = { ...process.env, ...(ownCache ? { NODE_COMPILE_CACHE: dirname(ownCache) } : {}) };
  return new Worker(WORKER_PROGRAM, { env, stdout: true, stderr: true });
}
