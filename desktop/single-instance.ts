import { mkdirSync, openSync, rmSync } from "node:fs";
import net from "node:net";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout } from "node:timers/promises";
import { isProcessAlive } from "./processes.ts";
import { FORMER_PROCESS_VARIABLE } from "./restart.ts";
import type { SingleInstance } from "./types.ts";

/** An instance that does not answer in this time is running, but busy. */
const ANSWER_TIMEOUT_MS = 3000;
const FORMER_PROCESS_TIMEOUT_MS = 5000;
const LOCK_TIMEOUT_MS = 10_000;

/**
 * Makes this process the only instance for a directory. Returns null if another one is running. That one has then been
 * notified and has called its `onSecondStart`. If the other instance is quitting, this waits until it has ended and
 * takes its place.
 */
export async function claimSingleInstance(
  directory: string,
  onSecondStart: () => void,
  isEnding = () => false,
): Promise<SingleInstance | null> {
  await formerProcessEnded();
  mkdirSync(directory, { recursive: true });
  const address = addressIn(directory);
  for (const deadline = Date.now() + LOCK_TIMEOUT_MS; ; await setTimeout(20)) {
    if (await notifyInstance(address)) return null;
    const lock = lockDirectory(directory);
    // Some network drives do not support locks and report each one as taken. After the deadline, the start continues
    // without a lock.
    if (!lock && Date.now() < deadline) continue;
    try {
      if (await notifyInstance(address)) return null;
      if (process.platform !== "win32") rmSync(address, { force: true });
      const server = await listen(address, onSecondStart, isEnding);
      if (server) return { release: () => server.close() };
    } finally {
      lock?.close();
    }
  }
}

/**
 * Locks the directory, or returns null while another start holds the lock. Only the start with the lock may remove the
 * socket and listen, because the socket left behind by an instance that was killed looks the same as that of one which
 * has only just started. The system releases the lock when its process ends.
 */
function lockDirectory(directory: string): DatabaseSync | null {
  const lock = new DatabaseSync(path.join(directory, "instance.lock"), { timeout: 0 });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return lock;
  } catch {
    lock.close();
    return null;
  }
}

/** Waits for the end of the process that has started this one by `restartAtExit`. */
async function formerProcessEnded() {
  const formerId = Number(process.env[FORMER_PROCESS_VARIABLE]);
  delete process.env[FORMER_PROCESS_VARIABLE];
  const deadline = Date.now() + FORMER_PROCESS_TIMEOUT_MS;
  while (isProcessAlive(formerId) && Date.now() < deadline) await setTimeout(20);
}

function addressIn(directory: string): string {
  if (process.platform === "win32") {
    const { createHash } = process.getBuiltinModule("node:crypto");
    return `\\\\.\\pipe\\zyravik-${createHash("sha256").update(directory.toLowerCase()).digest("hex")}`;
  }
  const address = path.join(directory, "instance.sock");
  // The system limits the path of a socket to about a hundred bytes. On Linux, a longer one can be replaced by a short
  // path that leads through the open directory.
  return process.platform === "linux" && Buffer.byteLength(address) > 100
    ? `/proc/self/fd/${openSync(directory, "r")}/instance.sock`
    : address;
}

function listen(address: string, onSecondStart: () => void, isEnding: () => boolean): Promise<net.Server | null> {
  return new Promise((resolve, reject) => {
    const server = net.createServer((connection) => {
      connection.on("error", () => {}); // the other start has ended already
      // This connection stays open until the process ends. Its end tells the other start that it can take over.
      if (isEnding()) return void connection.unref().write("ending");
      onSecondStart();
      connection.end("shown");
    });
    server.on("error", (error: NodeJS.ErrnoException) => (error.code === "EADDRINUSE" ? resolve(null) : reject(error)));
    server.listen(address, () => resolve(server.unref()));
  });
}

/** Notifies the instance that listens at the address. Returns false if there is none. */
function notifyInstance(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    let isThere: boolean | undefined;
    const connection = net.connect(address);
    const finish = () => {
      isThere = true;
      connection.destroy();
    };
    connection.setTimeout(ANSWER_TIMEOUT_MS, finish);
    connection.on("data", (answer) => {
      // Its end may take any time.
      if (String(answer) === "ending") connection.setTimeout(0);
      else finish();
    });
    connection.on("error", ({ code = "" }: NodeJS.ErrnoException) => {
      if (code !== "ECONNRESET") isThere = !["ECONNREFUSED", "ENOENT"].includes(code);
    });
    // If the instance ended without an answer, another one may already have taken its place.
    connection.on("close", () => resolve(isThere ?? notifyInstance(address)));
  });
}
