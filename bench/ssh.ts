/**
 * How fast sessions are, beside OpenSSH's own client in the same run: near, and over a line with 50 ms there and back.
 *
 * Every figure is OpenSSH's time divided by ours, so above 1 is faster than OpenSSH. `node bench/ssh.ts files near`
 * measures only what matches both words.
 */
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { startDelayRelay } from "../tests/support/delay-relay.ts";
import { freePort, startSshServer } from "../tests/support/ssh-server.ts";
import { openStoredData } from "../tests/support/stored-data.ts";

/**
 * The relay gets the delay of one direction: 25 ms each way make the 50 ms there and back.
 */
const DELAY_MS = 25;
const MB = 1_000_000;
const wanted = process.argv.slice(2);

const ends: (() => unknown)[] = [];
/**
 * Puts each new end at the front, so that the loop at the bottom undoes the setup in reverse
 * order.
 */
const scope = { after: (end: () => unknown) => void ends.unshift(end) };
const server = await startSshServer(scope);
const key = server.createKey();
const relay = await startDelayRelay(scope, { port: server.port, delayMs: DELAY_MS });
const data = await openStoredData();
scope.after(data.remove);
/**
 * Loaded here and not at the top, because static imports are evaluated before the first line of
 * this module, and so before the stored data is opened.
 */
const { sshManager } = await import("../main/ssh/manager.ts");
const { prepareWorkerThread } = await import("../main/ssh/worker-thread.ts");
prepareWorkerThread();
/**
 * The terminal case reaches this folder as `~/bench`, so the name is bound to the commands written
 * there.
 */
const folder = join(server.home, "bench");
mkdirSync(folder);

type Run = (line: Line) => Promise<unknown>;

/** One way to the server: directly, or through the relay. */
interface Line {
  port: number;
  isFar: boolean;
  /**
   * Opened once per line and shared by its cases; only the connect case opens another for itself.
   */
  sessionId: string;
}

async function openSession(port: number): Promise<string> {
  const sessionId = sshManager.generateSessionId();
  // Both listeners are set before startConnect, so that neither event can be missed. They compare
  // the id because other sessions are reported here too.
  const connected = new Promise<void>((resolve, reject) => {
    sshManager.on("connected", (id) => id === sessionId && resolve());
    sshManager.on("error", (id, text) => id === sessionId && reject(new Error(text)));
  });
  // The relay has a port of its own, so the known host is copied with the port that is dialled.
  const [knownHost] = server.knownHosts;
  const knownHosts = knownHost ? [{ ...knownHost, port }] : [];
  sshManager.startConnect(
    sessionId,
    server.connection({ port, knownHosts, authMethod: "publickey", privateKey: key.privateKey }),
  );
  await connected;
  return sessionId;
}

/** Runs one of OpenSSH's programs; completes at its end, or with the first thing it writes. */
function openSsh(program: "ssh" | "sftp", line: Line, options: string[], { command = "", until = "end", input = "" }) {
  const quiet = ["StrictHostKeyChecking=no", "UserKnownHostsFile=/dev/null", "LogLevel=ERROR"];
  const client = spawn(
    program,
    [
      ...["-F", "none", "-i", key.path, ...quiet.flatMap((option) => ["-o", option])],
      ...[program === "ssh" ? "-p" : "-P", String(line.port), ...options, `${server.username}@${server.host}`],
      ...(command ? [command] : []),
    ],
    { stdio: ["pipe", "pipe", "inherit"] },
  );
  client.stdin.on("error", () => {}); // It may end before it has read all.
  // Without input the pipe stays open, so that an interactive ssh does not meet the end of its
  // input and log out.
  if (input) client.stdin.end(input);
  // Output that nobody reads would fill the pipe and stall the program, so it is read and dropped.
  client.stdout.resume();
  return new Promise<typeof client>((resolve, reject) => {
    client.once("error", reject);
    // With "output" the program still runs when the promise resolves, and the caller has to kill
    // it.
    if (until === "output") client.stdout.once("data", () => resolve(client));
    else client.once("close", () => resolve(client));
  });
}

const batch = (line: Line, commands: string) => openSsh("sftp", line, ["-b", "-"], { input: commands }).then(() => {});

interface Case {
  name: string;
  /** What the project wants to reach, near and far. */
  goals: [near: number, far: number];
  ours: Run;
  theirs: Run;
  /**
   * Runs once per case and line, before the first round and outside the measured time.
   */
  prepare?(line: Line): void;
}

const transferId = "bench";
const sizeOf = ({ isFar }: Line) => (isFar ? 200 : 1000) * MB;
const fileCountOf = ({ isFar }: Line) => (isFar ? 200 : 2000);
const remote = join(folder, "remote");
const local = join(folder, "local");

function writeLargeFile(path: string, size: number): void {
  // One random piece is appended again and again, so 200 MB take 20 writes. A size that is no
  // multiple of 10 MB would be rounded up.
  const piece = randomBytes(10 * MB);
  writeFileSync(path, "");
  for (let written = 0; written < size; written += piece.length) writeFileSync(path, piece, { flag: "a" });
}

function writeSmallFiles(path: string, count: number): void {
  mkdirSync(path);
  // The small-file cases name the same 4096 bytes in their requests, so the two must change
  // together.
  for (let index = 0; index < count; index++) writeFileSync(join(path, `file-${index}`), randomBytes(4096));
}

/** Moves 48 files at a time, as a directory job does. */
async function manyAtATime<Item>(items: Item[], move: (item: Item) => Promise<unknown>): Promise<void> {
  // All 48 loops draw from this one iterator, so an item goes to just one of them, and a loop that
  // is done early takes the next.
  const rest = items.values();
  await Promise.all(
    Array.from({ length: 48 }, async () => {
      for (const item of rest) await move(item);
    }),
  );
}

const cases: Case[] = [
  {
    name: "connect to the first byte of the prompt",
    goals: [1.3, 1.0],
    async ours({ port }) {
      // Set before the session opens, or the first bytes could pass unheard.
      const prompt = new Promise((resolve) => sshManager.on("data", resolve));
      const sessionId = await openSession(port);
      await prompt;
      // Not awaited, so that closing the session does not count in the time.
      void sshManager.disconnect(sessionId);
    },
    async theirs(line) {
      (await openSsh("ssh", line, ["-tt"], { until: "output" })).kill();
    },
  },
  {
    name: "200 MB through a terminal",
    goals: [1.0, 1.0],
    async ours({ sessionId }) {
      const { promise, resolve } = Promise.withResolvers<void>();
      let tail = "";
      const stopListening = sshManager.on("data", (id, text) => {
        if (id !== sessionId) return;
        // The marker may be split between two chunks, so the end of the earlier text is kept: "the
        // e" followed by "nd" is still found.
        tail = (tail + text).slice(-100);
        if (tail.includes("the end")) resolve();
      });
      // The shell echoes this line with its quotes, and `the' end'` does not match the marker;
      // only what echo prints does.
      sshManager.write(sessionId, "cat ~/bench/remote; echo the' end'\n");
      await promise;
      stopListening();
    },
    async theirs(line) {
      await openSsh("ssh", line, ["-tt"], { command: "cat ~/bench/remote" });
    },
    // A line is 98 letters and a newline, which the terminal sends as two characters: 2,000,000
    // lines of 100 bytes make the 200 MB.
    prepare: () => writeFileSync(remote, `${"x".repeat(98)}\n`.repeat(2 * MB)),
  },
  {
    name: "one large file, down",
    goals: [0.75, 2.5],
    ours: (line) =>
      sshManager.sendRequest(line.sessionId, {
        ...{ type: "sftp-get", path: remote, localPath: local, size: sizeOf(line), transferId },
      }),
    theirs: (line) => batch(line, `get ${remote} ${local}\n`),
    prepare: (line) => writeLargeFile(remote, sizeOf(line)),
  },
  {
    name: "one large file, up",
    goals: [0.95, 4],
    ours: ({ sessionId }) =>
      sshManager.sendRequest(sessionId, { type: "sftp-put-chunked", path: remote, localPath: local, transferId }),
    theirs: (line) => batch(line, `put ${local} ${remote}\n`),
    prepare: (line) => writeLargeFile(local, sizeOf(line)),
  },
  {
    name: "small files, down",
    goals: [4.5, 45],
    async ours({ sessionId }) {
      // secondsOf has removed the folder before the clock started; mkdirSync would fail on one
      // that exists.
      mkdirSync(local);
      await manyAtATime(readdirSync(remote), (name) =>
        sshManager.sendRequest(sessionId, {
          ...{ type: "sftp-get-small", path: join(remote, name), localPath: join(local, name), size: 4096, transferId },
        }),
      );
    },
    theirs: (line) => batch(line, `get -r ${remote} ${local}\n`),
    prepare: (line) => writeSmallFiles(remote, fileCountOf(line)),
  },
  {
    name: "small files, up",
    goals: [4.5, 45],
    async ours({ sessionId }) {
      await sshManager.sftpMkdir(sessionId, remote);
      await manyAtATime(readdirSync(local), (name) =>
        sshManager.sendRequest(sessionId, {
          ...{ type: "sftp-put-small", path: join(remote, name), localPath: join(local, name), size: 4096, transferId },
        }),
      );
    },
    theirs: (line) => batch(line, `put -r ${local} ${remote}\n`),
    prepare: (line) => writeSmallFiles(local, fileCountOf(line)),
  },
  {
    name: "a listing of 50,000 entries",
    goals: [1.8, 14],
    async ours({ sessionId }) {
      await sshManager.sftpList(sessionId, remote);
    },
    theirs: (line) => batch(line, `ls -ln ${remote}\n`),
    prepare() {
      mkdirSync(remote);
      for (let index = 0; index < 50_000; index++) writeFileSync(join(remote, `file-${index}`), "");
    },
  },
  {
    name: "a large answer through a port forward",
    goals: [0.8, 1.0],
    async ours(line) {
      const forward = createServer((socket) => {
        // `source` is declared below the cases, which works because this runs only after the
        // module has got past that line. When a forward fails, its socket is closed, so that the
        // reader does not wait for ever.
        sshManager.forwardOut(line.sessionId, "127.0.0.1", source.port, socket).catch(() => socket.destroy());
      });
      await new Promise<void>((resolve) => forward.listen(0, "127.0.0.1", resolve));
      const address = forward.address();
      await fetchAll(typeof address === "object" && address ? address.port : 0, sizeOf(line));
      forward.close();
    },
    async theirs(line) {
      const port = await freePort();
      // ssh sets up its forwards before it runs the command, so the line from `echo` tells that
      // the port listens. `sleep` then holds the connection open until the kill.
      const client = openSsh("ssh", line, ["-L", `${port}:127.0.0.1:${source.port}`], {
        command: "echo; sleep 1000",
        until: "output",
      });
      const running = await client;
      await fetchAll(port, sizeOf(line));
      running.kill();
    },
  },
];

/** Sends without end to whoever connects. It runs in a process of its own, as a server would. */
const source = await startSource();

async function startSource(): Promise<{ port: number }> {
  // Writes until the socket's buffer is full and goes on at each drain. A reader that leaves in
  // mid-stream causes an error, which must not end the sender, as later rounds use it again.
  const program = `
    const piece = Buffer.alloc(262144, 1);
    require("net").createServer((socket) => {
      const send = () => { while (socket.write(piece)); };
      socket.on("drain", send).on("error", () => {});
      send();
    }).listen(0, "127.0.0.1", function () { console.log(this.address().port); });`;
  const sender = spawn(process.execPath, ["-e", program], { stdio: ["ignore", "pipe", "inherit"] });
  scope.after(() => sender.kill());
  const port = await new Promise<number>((resolve) => sender.stdout.once("data", (text) => resolve(Number(text))));
  return { port };
}

/** The reader, too, is a program of its own: only the forward itself may cost the core time. */
async function fetchAll(port: number, length: number): Promise<void> {
  // Counts the bytes down and exits at zero, so the exit marks the end of a transfer whose source
  // does not stop by itself.
  const program = `
    let rest = ${length};
    require("net").connect(${port}, "127.0.0.1").on("data", (bytes) => { if ((rest -= bytes.length) <= 0) process.exit(); });`;
  const reader = spawn(process.execPath, ["-e", program], { stdio: "inherit" });
  await new Promise((resolve) => reader.once("exit", resolve));
}

/**
 * Three rounds give index 1, the middle of the sorted times; an empty list gives NaN.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

async function secondsOf(run: Run, line: Line, directionOf: string): Promise<number> {
  // Each run begins with an empty target.
  if (/down$/.test(directionOf)) rmSync(local, { recursive: true, force: true });
  // The end of a case's name decides what is removed: "up" clears the server's side, "down" the
  // local one, and other names nothing. This happens before the clock starts.
  if (/up$/.test(directionOf)) rmSync(remote, { recursive: true, force: true });
  const startedAt = performance.now();
  await run(line);
  return (performance.now() - startedAt) / 1000;
}

async function measure({ name, goals, ours, theirs, prepare }: Case, line: Line): Promise<void> {
  for (const path of [local, remote]) rmSync(path, { recursive: true, force: true });
  prepare?.(line);
  server.ownByUser(folder);
  const times: { ours: number[]; theirs: number[] } = { ours: [], theirs: [] };
  // The sides take turns, so that a slow spell of the machine is less likely to fall on one of
  // them alone.
  for (let round = 0; round < 3; round++) {
    times.theirs.push(await secondsOf(theirs, line, name));
    await sleep(2500); // The core prepares the thread of its next session in a quiet moment.
    times.ours.push(await secondsOf(ours, line, name));
  }
  const [our, their] = [median(times.ours), median(times.theirs)];
  const goal = goals[line.isFar ? 1 : 0];
  // Counts this process, in which the core runs, and not the programs it has spawned.
  const memory = Math.round(process.memoryUsage.rss() / MB);
  console.log(
    `${name.padEnd(42)} ${line.isFar ? "far " : "near"} ${(their / our).toFixed(2).padStart(7)} (goal ${goal})`.padEnd(
      72,
    ),
    `ours ${our.toFixed(3)} s, OpenSSH ${their.toFixed(3)} s, memory ${memory} MB`,
  );
}

try {
  for (const port of [server.port, relay.port]) {
    const isFar = port === relay.port;
    const words = wanted.filter((word) => !["near", "far"].includes(word));
    // `far` alone skips the near line and `near` alone the far one; with both words or neither,
    // both lines are measured.
    if (wanted.includes(isFar ? "near" : "far") && !wanted.includes(isFar ? "far" : "near")) continue;
    const line = { port, isFar, sessionId: await openSession(port) };
    // `files near` leaves the word "files", which fits "small files, up" but not "one large file,
    // up". Without words every case fits.
    for (const one of cases) if (words.every((word) => one.name.includes(word))) await measure(one, line);
    await sshManager.disconnect(line.sessionId);
  }
} finally {
  for (const end of ends) await end();
}
process.exit();
