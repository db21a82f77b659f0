import { createHash } from "node:crypto";
import { mkdirSync, openSync, rmSync } from "node:fs";
import net from "node:net";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout } from "node:timers/promises";
import { isProcessAlive } from "./processes.ts";
import { FORMER_PROCESS_VARIABLE } from "./system.ts";
import type { SingleInstance } from "./types.ts";

/** An instance that does not answer in this time is busy, but it is there. */
const ANSWER_TIMEOUT_MS = 3000;
const FORMER_PROCESS_TIMEOUT_MS = 5000;
const LOCK_TIMEOUT_MS = 10_000;

/**
 * Makes this process the one instance of a directory. Gives null when another one runs: it has been notified, and its
 * `onSecondStart` has run. One that is ending has no window to show any more: the start waits for its end and takes its
 * place.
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
    // Some network drives know no locks, and say that each of them is taken.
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
 * An instance that was killed leaves its socket behind, and one that only just starts does not answer yet: the two look
 * the same. So only one start at a time may remove the socket and listen. The system ends the lock with its process.
 * Null while another start holds it.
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

/** Started again by `restartAtExit`, this process may be quicker than the end of the one before. */
async function formerProcessEnded() {
  const formerId = Number(process.env[FORMER_PROCESS_VARIABLE]);
  delete process.env[FORMER_PROCESS_VARIABLE];
  const deadline = Date.now() + FORMER_PROCESS_TIMEOUT_MS;
  while (isProcessAlive(formerId) && Date.now() < deadline) await setTimeout(20);
}

function addressIn(directory: string): string {
  if (process.platform === "win32") {
    return `\\\\.\\pipe\\zyravik-${createHash("sha256").update(directory.toLowerCase()).digest("hex")}`;
  }
  const address = path.join(directory, "instance.sock");
  // The system takes about a hundred characters. Seen from inside the directory the name is short.
  return process.platform === "linux" && Buffer.byteLength(address) > 100
    ? `/proc/self/fd/${openSync(directory, "r")}/instance.sock`
    : address;
}

function listen(address: string, onSecondStart: () => void, isEnding: () => boolean): Promise<net.Server | null> {
  return new Promise((resolve, reject) => {
    const server = net.createServer((connection) => {
      connection.on("error", () => {}); // the other start has ended already
      if (isEnding()) return void connection.unref().write("ending");
      onSecondStart();
      connection.end("shown");
    });
    server.on("error", (error: NodeJS.ErrnoException) => (error.code === "EADDRINUSE" ? resolve(null) : reject(error)));
    server.listen(address, () => resolve(server.unref()));
  });
}

/** False when nobody listens there. */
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
      if (String(answer) === "ending") connection.setTimeout(0);
      else finish();
    });
    connection.on("error", ({ code = "" }: NodeJS.ErrnoException) => {
      if (code !== "ECONNRESET") isThere = !["ECONNREFUSED", "ENOENT"].includes(code);
    });
    // Otherwise it has ended just now, and may have left the socket to another one.
    connection.on("close", () => resolve(isThere ?? notifyInstance(address)));
  });
}
