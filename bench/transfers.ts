/**
 * Transfers from the page's request to the file in place, beside `sftp` in the same run: near, and over a line with
 * 50 ms there and back, there also beside `lftp` and `rclone`. The time that they need to log in is not counted.
 *
 * Every ratio is their time divided by ours. `node bench/transfers.ts small far` measures only what matches both words.
 */
import { randomBytes, randomUUID } from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { startApplication } from "../tests/support/browser.ts";
import { startDelayRelay } from "../tests/support/delay-relay.ts";
import { dropFiles } from "../tests/support/drop-files.ts";
import { startSshServer } from "../tests/support/ssh-server.ts";
import type { Direction } from "../tests/support/transfers.ts";
import { ownProcessorSeconds } from "./processor-time.ts";
import { type Copy, type Login, lftp, type Program, rclone, sftp } from "./transfer-programs.ts";
import { connect, echoTime, ends, median, report, scope } from "./workbench.ts";

const MB = 1_000_000;
const ROUNDS = 3;
const ROW_COUNT = 5000;
const DROP_COUNT = 2000;
const DIRECTIONS = ["download", "upload"] as const;
const defaultLftp = lftp();
const DEFAULTS = [defaultLftp, rclone()];
const PARALLEL = [lftp({ isParallel: true }), rclone({ isParallel: true })];

interface Case {
  name: string;
  line: "near" | "far";
  createSource(): string;
  /** Times as fast as sftp. */
  goals: Record<Direction, number>;
}

const CASES: Case[] = [
  { name: "one large file", line: "near", createSource: () => largeFile(1000), goals: { download: 0.9, upload: 1.2 } },
  { name: "small files", line: "near", createSource: () => smallFiles(2000), goals: { download: 3, upload: 2 } },
  { name: "one large file", line: "far", createSource: () => largeFile(200), goals: { download: 3, upload: 4.5 } },
  { name: "small files", line: "far", createSource: () => smallFiles(200), goals: { download: 40, upload: 25 } },
];

const isWanted = (name: string) => process.argv.slice(2).every((word) => name.includes(word));

const server = await startSshServer(scope);
const keyFile = server.createKey().path;
const relay = await startDelayRelay(scope, { port: server.port, delayMs: 25 });
const folder = join(server.home, "bench");
mkdirSync(folder);
chmodSync(folder, 0o777); // the application and the server write there, each with an account of its own
const application = await startApplication(scope);
const corePid = application.process.pid ?? 0;
const page = await application.mainPage();

try {
  await page.getByText("新建连接").first().waitFor();
  for (const line of ["near", "far"]) {
    const port = line === "near" ? server.port : relay.port;
    const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));
    const connection = server.connection({ name: line, port, knownHosts });
    await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), connection);
    const sessionId = await connect(page, line);
    if (isWanted(`${line} memory`) && line === "near") await measureMemory(sessionId);
    for (const one of CASES.filter((one) => one.line === line && isWanted(`${line} ${one.name}`))) {
      await compare(one, sessionId, { host: server.host, port, username: server.username, keyFile });
    }
    if (isWanted(`${line} rows`) && line === "near") await measureRows(sessionId);
    if (isWanted(`${line} drop`) && line === "near") await measureDrop();
  }
} finally {
  for (const end of ends) await end();
}
process.exit();

async function compare({ name, line, createSource, goals }: Case, sessionId: string, login: Login): Promise<void> {
  const source = createSource();
  const theirTime = async (program: Program, direction: Direction) => {
    const loginMs = await timeOf(() => program(login));
    return (await timeCopy(source, direction, (copy) => timeOf(() => program(login, copy)))) - loginMs;
  };
  // Programs that do little but wait for a far server can do that side by side.
  const waiting = line === "near" ? [] : isFolder(source) ? [sftp, ...DEFAULTS] : [defaultLftp];
  const known = { download: new Map<Program, number>(), upload: new Map<Program, number>() };
  await Promise.all(
    DIRECTIONS.flatMap((direction) =>
      waiting.map(async (program) => known[direction].set(program, await theirTime(program, direction))),
    ),
  );

  for (const direction of DIRECTIONS) {
    const timeOfProgram = async (program: Program) => known[direction].get(program) ?? theirTime(program, direction);
    const rounds = { ours: [] as number[], sftp: [] as number[] };
    const usedBefore = ownProcessorSeconds(corePid);
    for (let round = 0; round < ROUNDS; round++) {
      if (line === "near" || round === 0) rounds.sftp.push(await timeOfProgram(sftp));
      rounds.ours.push(await ourTime(sessionId, source, direction));
    }
    const coreSeconds = (ownProcessorSeconds(corePid) - usedBefore) / ROUNDS;
    const [ours, theirs] = [median(rounds.ours), median(rounds.sftp)];
    report(
      `${line}: ${name}, ${direction}: sftp`,
      `${(theirs / ours).toFixed(2)} (${ours.toFixed(0)} to ${theirs.toFixed(0)} ms)`,
      `${goals[direction]} or more (the core worked ${coreSeconds.toFixed(1)} s)`,
    );
    if (line === "near") continue;
    for (const [settings, programs, goal] of [
      ["default", DEFAULTS, "above 1"],
      ["parallel", PARALLEL, ""],
    ] as const) {
      const ratios: string[] = [];
      for (const program of programs) ratios.push(((await timeOfProgram(program)) / ours).toFixed(2));
      report(`  lftp and rclone, ${settings} settings`, ratios.join(" and "), goal);
    }
  }
  rmSync(source, { recursive: true });
}

/** The window draws no rows for a session that has no tab. */
async function measureRows(sessionId: string): Promise<void> {
  const sessionWithoutTab = await page.evaluate(async (connection) => {
    const connected = new Promise<string>((resolve) => void window.zyravik.ssh.onConnected(resolve));
    await window.zyravik.ssh.connect(connection);
    return connected;
  }, server.connection());
  const source = smallFiles(ROW_COUNT);
  const shares: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const withoutRows = await ourTime(sessionWithoutTab, source, "upload");
    shares.push((await ourTime(sessionId, source, "upload")) / withoutRows);
  }
  report("time with 5,000 rows, as a share of without", median(shares).toFixed(2), "1.0");

  const idle = await echoTime(page, sessionId, 30);
  let isRunning = true;
  const upload = ourTime(sessionId, source, "upload").finally(() => {
    isRunning = false;
  });
  const echoes: number[] = [];
  while (isRunning) echoes.push(await echoTime(page, sessionId, 1));
  await upload;
  const figure = `${(median(echoes) - idle).toFixed(1)} ms, at most ${(Math.max(...echoes) - idle).toFixed(0)} ms`;
  report("key to echo meanwhile, above idle", figure, "less than a frame");
  rmSync(source, { recursive: true });
}

/** Many files dropped on the list one by one, beside the time that `sftp` needs to upload them. */
async function measureDrop(): Promise<void> {
  const source = smallFiles(DROP_COUNT);
  const login = { host: server.host, port: server.port, username: server.username, keyFile };
  const theirs = await timeCopy(source, "upload", (copy) => timeOf(() => sftp(login, copy)));
  // A drop goes to the directory on the screen.
  await page.locator(`.file-table [data-path="${folder}"]`).dblclick();
  await page.locator(`.file-table [data-path="${source}"]`).waitFor();

  const shown = page.evaluate(rowsAfterDrop, DROP_COUNT);
  await dropFiles(
    page.locator(".file-list__area"),
    readdirSync(source).map((name) => join(source, name)),
  );
  const { rowsMs, longestStopMs } = await shown;
  const share = (ms: number) => `${(ms / theirs).toFixed(2)} (${ms.toFixed(0)} to ${theirs.toFixed(0)} ms)`;
  report("rows of 2,000 dropped files, share of sftp", share(rowsMs), "0.5 or less");
  report("longest standstill meanwhile, likewise", share(longestStopMs), "0.5 or less");
}

/** In the page: from the drop to the frame that counts all its rows. */
async function rowsAfterDrop(count: number) {
  const startedAt = await new Promise<number>((resolve) =>
    addEventListener("drop", () => resolve(performance.now()), { capture: true, once: true }),
  );
  let last = startedAt;
  let longestStopMs = 0;
  do {
    const now = await new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
    longestStopMs = Math.max(longestStopMs, now - last);
    last = now;
  } while (document.querySelector(".transfer-panel__badge")?.textContent !== `${count}`);
  return { rowsMs: last - startedAt, longestStopMs };
}

async function measureMemory(sessionId: string): Promise<void> {
  const peaks: number[] = [];
  for (const megabytes of [250, 1000]) {
    const source = largeFile(megabytes);
    for (const direction of DIRECTIONS) await ourTime(sessionId, source, direction);
    peaks.push(Number(readFileSync(`/proc/${corePid}/status`, "utf8").match(/VmHWM:\s*(\d+)/)?.[1]) / 1000);
    rmSync(source);
  }
  report("core's peak memory, 250 and 1000 MB file", `${peaks.map(Math.round).join(" and ")} MB`, "about the same");
}

function ourTime(sessionId: string, source: string, direction: Direction): Promise<number> {
  return timeCopy(source, direction, (copy) => page.evaluate(transfer, { ...copy, sessionId, id: randomUUID() }));
}

/** In the page. */
async function transfer({ sessionId, id, direction, isFolder, from, to }: Copy & { sessionId: string; id: string }) {
  const { sftp } = window.zyravik;
  const startedAt = performance.now();
  if (direction === "upload") await sftp.upload(sessionId, from, to, id, "overwrite");
  else await sftp.download(sessionId, from, to, id, isFolder, false, "overwrite");
  return performance.now() - startedAt;
}

/** Has the source copied to a new place, and makes sure that all of it arrived. */
async function timeCopy(from: string, direction: Direction, run: (copy: Copy) => Promise<number>): Promise<number> {
  const to = join(folder, randomUUID());
  const elapsedMs = await run({ from, to, direction, isFolder: isFolder(from) });
  if (sizeOf(to) !== sizeOf(from)) throw new Error(`The ${direction} of ${from} is incomplete`);
  // Without holding up the clocks of programs that are still running.
  await rm(to, { recursive: true });
  return elapsedMs;
}

async function timeOf(run: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}

function isFolder(path: string): boolean {
  return statSync(path).isDirectory();
}

function sizeOf(path: string): number {
  if (!isFolder(path)) return statSync(path).size;
  return readdirSync(path).reduce((sum, name) => sum + sizeOf(join(path, name)), 0);
}

function largeFile(megabytes: number): string {
  const path = join(folder, "large");
  const piece = randomBytes(10 * MB);
  for (let written = 0; written < megabytes; written += 10) appendFileSync(path, piece);
  return path;
}

function smallFiles(count: number): string {
  const path = join(folder, "small");
  rmSync(path, { recursive: true, force: true });
  mkdirSync(path);
  for (let index = 0; index < count; index++) writeFileSync(join(path, `file-${index}`), randomBytes(4096));
  return path;
}
