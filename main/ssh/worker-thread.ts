import { getCompileCacheDir } from "node:module";
import { dirname } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { Worker } from "node:worker_threads";
import { debugLog } from "../utils/logs.ts";
import type { SshWorkerData } from "./protocol.ts";

const WORKER_PROGRAM = new URL("./worker/worker.ts", import.meta.url);
/** Late enough not to take time from the session or the window that is just opening. */
const PREPARE_AFTER_MS = 2000;
const GC_DELAY_MS = 5000;

/** Loading the program takes longer than a near server takes to answer, so one thread waits for the next session. */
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

/** They end a little after their sessions. */
const threads = new Set<Promise<void>>();

export const allWorkerThreadsEnded = () => Promise.all(threads);

/** Starts the thread that will own the session's connection. What it prints goes to the debug log. */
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
 * The memory of ended threads, some 10 MB each, goes back to the system when this thread collects its garbage. With
 * nothing to do it would not for hours. That takes up to a quarter of a second, so it waits until no session is left.
 */
function scheduleGarbageCollection(): void {
  clearTimeout(gcTimer);
  gcTimer = setTimeout(() => {
    if (threads.size > 0) return;
    setFlagsFromString("--expose-gc");
    const collectGarbage: (options: object) => void = runInNewContext("gc");
    // With other flags than at the start, threads would find nothing of use in their cache.
    setFlagsFromString("--no-expose-gc");
    collectGarbage({ type: "major", flavor: "last-resort" });
  }, GC_DELAY_MS).unref();
}

function createThread(): Worker {
  // Without the cache every thread translates the program anew, which costs it 8 MB for life and a third of its start.
  const ownCache = getCompileCacheDir(); // Named after this version of Node, in the directory that was asked for.
  const env = { ...process.env, ...(ownCache ? { NODE_COMPILE_CACHE: dirname(ownCache) } : {}) };
  return new Worker(WORKER_PROGRAM, { env, stdout: true, stderr: true });
}
