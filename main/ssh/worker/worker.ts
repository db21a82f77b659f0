/** The thread of one SSH session. It owns the connection to the server and every channel on it. */
import { parentPort, workerData } from "node:worker_threads";
import type { SshWorkerData } from "../protocol.ts";
import { Session } from "./session.ts";

const { config } = workerData as SshWorkerData;
const session = new Session(config);
parentPort?.on("message", (message) => session.handle(message));
await session.run();
