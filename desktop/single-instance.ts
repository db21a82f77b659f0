import { createHash } from "node:crypto";
import { mkdirSync, openSync, renameSync, unlinkSync } from "node:fs";
import net from "node:net";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { FORMER_PROCESS_VARIABLE } from "./system.ts";
import type { SingleInstance } from "./types.ts";

/** An instance that does not answer in this time is busy, but it is there. */
const ANSWER_TIMEOUT_MS = 3000;
const FORMER_PROCESS_TIMEOUT_MS = 5000;

/** Makes this process the one instance of a directory, or tells the one that is there about this start. */
export async function claimSingleInstance(
  directory: string,
  onSecondStart: () => void,
): Promise<SingleInstance | null> {
  await formerProcessEnded();
  mkdirSync(directory, { recursive: true });
  const address = addressIn(directory);
  for (;;) {
    const server = await listen(address, onSecondStart);
    if (server) return { release: () => server.close() };
    if (await tellInstance(address)) return null;
    if (await removeLeftover(address)) return null;
  }
}

/** Started again by `restartAtExit`, this process may be quicker than the end of the one before. */
async function formerProcessEnded() {
  const formerId = Number(process.env[FORMER_PROCESS_VARIABLE]);
  delete process.env[FORMER_PROCESS_VARIABLE];
  const deadline = Date.now() + FORMER_PROCESS_TIMEOUT_MS;
  while (formerId && isRunning(formerId) && Date.now() < deadline) await setTimeout(20);
}

function isRunning(processId: number): boolean {
  try {
    return process.kill(processId, 0);
  } catch {
    return false;
  }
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

function listen(address: string, onSecondStart: () => void): Promise<net.Server | null> {
  return new Promise((resolve, reject) => {
    const server = net.createServer((connection) => {
      connection.on("error", () => {}); // the other start has ended already
      onSecondStart();
      connection.end("shown");
    });
    server.on("error", (error: NodeJS.ErrnoException) => (error.code === "EADDRINUSE" ? resolve(null) : reject(error)));
    server.listen(address, () => resolve(server.unref()));
  });
}

/** False when nobody listens there. */
function tellInstance(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const connection = net.connect(address);
    connection.setTimeout(ANSWER_TIMEOUT_MS, () => resolve(true));
    connection.on("data", () => resolve(true));
    connection.on("error", (error: NodeJS.ErrnoException) => {
      resolve(error.code !== "ECONNREFUSED" && error.code !== "ENOENT");
    });
    connection.on("close", () => connection.destroy());
  });
}

/**
 * An instance that was killed leaves its socket behind. It is moved aside before it is removed, and asked once more:
 * another start may have put its own in that place meanwhile. True when such an instance is there.
 */
async function removeLeftover(address: string): Promise<boolean> {
  const aside = `${address}.${process.pid}`;
  try {
    renameSync(address, aside);
  } catch {
    return false; // gone already
  }
  const isAlive = await tellInstance(aside);
  if (isAlive) renameSync(aside, address);
  else unlinkSync(aside);
  return isAlive;
}
