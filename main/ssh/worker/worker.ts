/** The thread of one SSH session. It owns the connection to the server and every channel on it. */
import "./ssh2-internals.ts";
import { parentPort } from "node:worker_threads";
import type { SshWorkerData } from "../protocol.ts";
import { Session } from "./session.ts";

let session: Session | undefined;
function start({ config }: SshWorkerData): void {
  session = new Session(config);
  void session.run();
}

// The first message brings the session's data, because threads are started ahead of their sessions.
parentPort?.on("message", (message) => (session ? session.handle(message) : start(message)));
