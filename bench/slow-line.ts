/**
 * What a transfer over a slow line leaves to everything else: how much later a key is echoed and a folder is listed
 * than on the same line at rest, and the time of the transfer beside `sftp`, which leaves no room for anything else.
 *
 * `node bench/slow-line.ts 1 up` measures only what matches both words.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { startDelayRelay } from "../tests/support/delay-relay.ts";
import { startSshServer } from "../tests/support/ssh-server.ts";
import { openStoredData } from "../tests/support/stored-data.ts";
import type { Direction } from "../tests/support/transfers.ts";
import { sftp } from "./transfer-programs.ts";
import { ends, median, report, scope } from "./workbench.ts";

/**
 * The delay is for one way, so 50 means 100 ms there and back, as the printed heading says.
 */
const LINES = [
  { megabits: 1, delayMs: 1 },
  { megabits: 1, delayMs: 50 },
  { megabits: 20, delayMs: 1 },
  { megabits: 20, delayMs: 50 },
];
/**
 * Sets the file size by the line: 1 Mbit/s is 125,000 bytes a second, so 1,250,000 bytes; 20
 * Mbit/s gives 25,000,000.
 */
const TRANSFER_S = 10;
const wanted = process.argv.slice(2);

const server = await startSshServer(scope);
const key = server.createKey();
const data = await openStoredData();
scope.after(data.remove);
/**
 * Imported here because static imports run before any other line, and the stored data has to be
 * open before the manager's module loads.
 */
const { sshManager } = await import("../main/ssh/manager.ts");
const folder = join(server.home, "bench");
const listed = join(folder, "listed");
mkdirSync(listed, { recursive: true });
for (let index = 0; index < 50; index++) writeFileSync(join(listed, `file-${index}`), "");

try {
  for (const line of LINES) {
    for (const direction of ["download", "upload"] as const) {
      const words = [String(line.megabits), direction];
      // A word matches the beginning of either the speed or the direction: "1" picks the slow
      // lines and "up" the uploads. Without words all run.
      if (wanted.every((word) => words.some((other) => other.startsWith(word)))) await measure(line, direction);
    }
  }
} finally {
  for (const end of ends) await end();
}
process.exit();

async function measure({ megabits, delayMs }: (typeof LINES)[number], direction: Direction): Promise<void> {
  const bytesPerSec = (megabits * 1_000_000) / 8;
  const { port } = await startDelayRelay(scope, { port: server.port, delayMs, bytesPerSec });
  const [from, to] = [join(folder, "from"), join(folder, "to")];
  const size = bytesPerSec * TRANSFER_S;
  writeFileSync(from, randomBytes(size));
  server.ownByUser(folder);

  const login = { host: server.host, port, username: server.username, keyFile: key.path };
  // The second call transfers nothing, so subtracting it takes the login out of the time.
  const theirMs =
    (await timeOf(() => sftp(login, { direction, isFolder: false, from, to }))) - (await timeOf(() => sftp(login)));
  // Our transfer then starts without a target file, just as that of `sftp` did.
  rmSync(to);

  const sessionId = await openSession(port);
  await list(sessionId); // The first one opens a channel for the files.
  // The same typing and listing at rest gives the baseline that is subtracted from the figures
  // under load.
  const idle = await watch(sessionId, sleep(3000));
  const request = { size, transferId: "bench", signal: new AbortController().signal, onProgress() {} };
  const startedAt = performance.now();
  // Both paths lie in the server's home on this machine, so either can serve as the local or the
  // remote one; the direction decides which.
  const transfer =
    direction === "download"
      ? sshManager.sftpGet(sessionId, { ...request, remotePath: from, localPath: to })
      : sshManager.sftpPutChunked(sessionId, { ...request, remotePath: to, localPath: from });
  let ourMs = 0;
  // `watch` waits for this promise and not for the transfer itself, so `ourMs` is set by the time
  // it returns.
  const ended = transfer.then(() => {
    ourMs = performance.now() - startedAt;
  });
  const busy = await watch(sessionId, ended);
  await sshManager.disconnect(sessionId);
  rmSync(to);

  console.log(`${megabits} Mbit/s, ${2 * delayMs} ms there and back, ${direction}`);
  report("  key to echo, above idle", `${(busy.echoMs - idle.echoMs).toFixed(0)} ms`, "200 ms or less");
  report("  a folder, above idle", `${(busy.listingMs - idle.listingMs).toFixed(0)} ms`, "1000 ms or less");
  // Above 1 means quicker than `sftp`: 10 s for it and 11 s here give 0.91.
  report("  times as fast as sftp", (theirMs / ourMs).toFixed(2), "0.9 or more");
}

/** Types and lists until something has ended. */
async function watch(sessionId: string, end: Promise<unknown>): Promise<{ echoMs: number; listingMs: number }> {
  const [echoes, listings]: [number[], number[]] = [[], []];
  let isRunning = true;
  void end.finally(() => {
    isRunning = false;
  });
  while (isRunning) {
    // Up to 15 keys go between two listings. The flag is checked before each key, so that little
    // is measured after the end.
    for (let count = 0; count < 15 && isRunning; count++) {
      echoes.push(await timeOf(() => typeKey(sessionId)));
      await sleep(50);
    }
    listings.push(await timeOf(() => list(sessionId)));
  }
  // Passes on the failure of what was watched, so that a broken transfer yields no figures.
  await end;
  return { echoMs: median(echoes), listingMs: median(listings) };
}

function list(sessionId: string): Promise<void> {
  return sshManager.sftpListStream(sessionId, listed, "bench", () => {});
}

function typeKey(sessionId: string): Promise<void> {
  return new Promise((resolve) => {
    // Listens before the key is sent, so the echo cannot be missed. Whatever this session sends
    // next counts as the echo, so the shell must be quiet beforehand.
    const stopListening = sshManager.on("data", (id) => {
      if (id !== sessionId) return;
      stopListening();
      resolve();
    });
    sshManager.write(sessionId, "a");
  });
}

async function openSession(port: number): Promise<string> {
  const sessionId = sshManager.generateSessionId();
  // The listeners are in place before the connection starts. The first data counts as the prompt,
  // and an error before it makes `await prompt` throw.
  const prompt = new Promise<void>((resolve, reject) => {
    sshManager.on("data", (id) => id === sessionId && resolve());
    sshManager.on("error", (id, text) => id === sessionId && reject(new Error(text)));
  });
  const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));
  sshManager.startConnect(sessionId, server.connection({ port, knownHosts }));
  await prompt;
  // Lets the rest of the shell's greeting arrive, which `typeKey` would otherwise take for an
  // echo.
  await sleep(1000);
  return sessionId;
}

async function timeOf(run: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}
