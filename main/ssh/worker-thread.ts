import { Worker } from "node:worker_threads";
import { debugLog } from "../app/logs.ts";
import type { SshWorkerData } from "./protocol.ts";

const WORKER_PROGRAM = new URL("./worker/worker.ts", import.meta.url);

/** Starts the thread that will own the session's connection. What it prints goes to the debug log. */
export function startWorkerThread(workerData: SshWorkerData): Worker {
  const worker = new Worker(WORKER_PROGRAM, { workerData, stdout: true, stderr: true });
  const { sessionId } = workerData;
  worker.stderr.setEncoding("utf8").on("data", (text: string) => {
    process.stderr.write(`[worker-stderr] ${sessionId}: ${text.trim()}\n`);
    debugLog(`[ssh] worker-stderr sessionId=${sessionId}: ${text.trim()}`);
  });
  worker.stdout.setEncoding("utf8").on("data", (text: string) => {
    if (text.trim()) debugLog(`[ssh] worker-stdout sessionId=${sessionId}: ${text.trim()}`);
  });
  return worker;
}
