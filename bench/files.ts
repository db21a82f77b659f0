/**
 * A directory of 50,000 files in the file panel, beside `ls -l` of OpenSSH's `sftp` in the same run: near, and over a
 * line with 50 ms there and back. The time that `sftp` needs to log in is not counted.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { startApplication } from "../tests/support/browser.ts";
import { startDelayRelay } from "../tests/support/delay-relay.ts";
import { startSshServer } from "../tests/support/ssh-server.ts";
import { connect, echoTime, ends, median, report, scope } from "./workbench.ts";

const FILE_COUNT = 50_000;
const ROUNDS = 3;

const server = await startSshServer(scope);
const key = server.createKey();
// The directory takes a new name for each round, so that nothing of it is cached.
const names = Array.from({ length: 2 * (ROUNDS + 1) }, (_, round) => `round-${round}`);
let directory = join(server.home, "files");

try {
  for (const name of ["files", ...names]) mkdirSync(join(server.home, name));
  for (let index = 0; index < FILE_COUNT; index++) writeFileSync(join(directory, `report-${index}.log`), "");
  const relay = await startDelayRelay(scope, { port: server.port, delayMs: 25 });
  const page = await (await startApplication(scope)).mainPage();
  await page.getByText("新建连接").first().waitFor();

  for (const [line, port, goal] of [
    ["near", server.port, 1.5],
    ["far", relay.port, 12],
  ] as const) {
    const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));
    const connection = server.connection({ name: line, port, knownHosts });
    await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), connection);
    const sessionId = await connect(page, line);

    const theirs = (await sftpTime(port, `ls -l ${directory}\n`)) - (await sftpTime(port, "\n"));
    const rounds = [];
    for (let round = 0; round < ROUNDS; round++) {
      rounds.push(await page.evaluate(openDirectory, { path: await offerUnderNewName(page), count: FILE_COUNT }));
      await goUp(page);
    }
    const first = median(rounds.map(({ firstRowsMs }) => firstRowsMs));
    const all = median(rounds.map(({ allRowsMs }) => allRowsMs));
    const times = (ours: number) => `(${ours.toFixed(0)} to ${theirs.toFixed(0)} ms)`;
    report(
      `${line}: first rows, as a share of sftp's time`,
      `${(first / theirs).toFixed(2)} ${times(first)}`,
      "0.10 or less",
    );
    report(`${line}: all rows, times as fast as sftp`, `${(theirs / all).toFixed(1)} ${times(all)}`, `${goal} or more`);
    if (line === "near") await measureResponsiveness(page, sessionId);
  }
} finally {
  for (const end of ends) await end();
}
process.exit();

async function measureResponsiveness(page: Page, sessionId: string): Promise<void> {
  const idle = await echoTime(page, sessionId);
  const path = await offerUnderNewName(page);
  const opening = page.evaluate(openDirectory, { path, count: FILE_COUNT });
  const loading = await echoTime(page, sessionId, 15);
  await opening;
  report("key to echo while it loads, above idle", `${(loading - idle).toFixed(1)} ms`, "next to nothing");

  const frames = await page.evaluate(scrollFrames);
  report(
    "scrolling: median and longest frame",
    `${median(frames).toFixed(0)} and ${Math.max(...frames).toFixed(0)} ms`,
    "17 ms",
  );
  const sorts: number[] = [];
  for (const column of [1, 2, 3, 0, 0]) sorts.push(await page.evaluate(sortBy, column));
  report(
    "sorting: median and longest",
    `${median(sorts).toFixed(0)} and ${Math.max(...sorts).toFixed(0)} ms`,
    "100 ms or less",
  );
  await page.evaluate(sortBy, 0);

  await goUp(page);
  // Under its old name the server no longer has it, so a new request for it would fail.
  await offerUnderNewName(page, "files");
  const { allRowsMs } = await page.evaluate(openDirectory, { path, count: FILE_COUNT });
  report("going back to it, without a request", `${allRowsMs.toFixed(0)} ms`, "100 ms or less");
  await goUp(page);
}

async function offerUnderNewName(page: Page, name = names.shift() ?? ""): Promise<string> {
  const path = join(server.home, name);
  renameSync(directory, path);
  directory = path;
  await page.locator(`.file-table [data-path="${path}"]`).waitFor();
  return path;
}

async function goUp(page: Page): Promise<void> {
  await page.locator(".file-list__area").press("Backspace");
  await page.locator(`.file-table [data-path="${directory}"]`).waitFor();
}

async function sftpTime(port: number, commands: string): Promise<number> {
  const options = ["StrictHostKeyChecking=no", "UserKnownHostsFile=/dev/null", "LogLevel=ERROR"];
  const login = ["-F", "none", "-i", key.path, "-P", String(port), ...options.map((option) => `-o${option}`)];
  const startedAt = performance.now();
  const client = spawn("sftp", [...login, "-b", "-", `${server.username}@${server.host}`], {
    stdio: ["pipe", "ignore", "inherit"],
  });
  client.stdin.end(commands);
  const [code] = await once(client, "close");
  if (code !== 0) throw new Error(`sftp ended with ${code}`);
  return performance.now() - startedAt;
}

/** In the page: from a double click on a directory to the frames that show its first rows, and that count them all. */
async function openDirectory({ path, count }: { path: string; count: number }) {
  const startedAt = performance.now();
  const timeUntil = async (selector: string) => {
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector(selector));
    return performance.now() - startedAt;
  };
  const row = document.querySelector(`.file-table [data-path="${path}"]`);
  row?.dispatchEvent(new MouseEvent("dblclick", { bubbles: true }));
  return {
    firstRowsMs: await timeUntil(`.file-table [data-path^="${path}/"]`),
    allRowsMs: await timeUntil(`.file-table[aria-rowcount="${count + 1}"]`),
  };
}

/** In the page: how long each frame takes while the list is scrolled by ten rows a frame. */
async function scrollFrames(): Promise<number[]> {
  const frames: number[] = [];
  let last = await new Promise<number>(requestAnimationFrame);
  while (frames.length < 120) {
    document.querySelector(".file-list__area")?.scrollBy(0, 270);
    const now = await new Promise<number>(requestAnimationFrame);
    frames.push(now - last);
    last = now;
  }
  return frames;
}

/** In the page: from a click on a column's head until the list has been painted. */
function sortBy(column: number): Promise<number> {
  const startedAt = performance.now();
  document.querySelectorAll<HTMLElement>(".file-table th")[column]?.click();
  return new Promise((resolve) =>
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - startedAt))),
  );
}
