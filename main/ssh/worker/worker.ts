/** The thread of one SSH session. It owns the connection to the server and every channel on it. */
import "./ssh2-internals.ts";
import { parentPort, workerData } from "node:worker_threads";
import type { SshWorkerData } from "../protocol.ts";
import { Session } from "./session.ts";

let session: Session | undefined;
function start({ config }: SshWorkerData): void {
  session = new Session(config);
  void session.run();
}

// A thread that was started ahead of its session gets the session's data as its first message.
parentPort?.on("message", (message) => (session ? session.handle(message) : start(message)));
if (workerData) start(workerData);
