/*
 * Starts the application and a bare browser window several times each, and prints the medians of
 * start time, memory and the time of one call, with their ratios. Both openers return the same
 * shape, so one function can measure either side: it reads the drawing time, makes the calls,
 * rests, reads the memory and then ends the scope of that start. The display and the two home
 * folders outlive the rounds, and the first round is thrown away. Memory is read from /proc, so
 * this needs Linux.
 */
import { spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { BrowserConnection } from "../desktop/browser/connection.ts";
import { findBrowser } from "../desktop/browser/find-browser.ts";
import { createHome, startApplication } from "../tests/support/browser.ts";
import { startDisplay, type TestDisplay } from "../tests/support/display.ts";
import { createOrdinaryAccount } from "../tests/support/ordinary-account.ts";
import { waitUntil } from "../tests/support/wait.ts";

/**
 * How quick and how large the application is beside an empty window of the same browser. Both run in turn on the same
 * machine, and only the ratios count.
 */
const ROUNDS = 7;
/** As many calls come before those that are measured, to warm both sides up. */
const CALLS = 1000;

interface Figures {
  startMs: number;
  memoryMb: number;
  callMs: number;
}

class Scope {
  readonly #ends: (() => unknown)[] = [];

  after(end: () => unknown) {
    this.#ends.push(end);
  }

  async end() {
    // Newest first, since what was set up later may rest on what came before it.
    for (const end of this.#ends.reverse()) await end();
  }
}

const program = new Scope();
const display = await startDisplay(program);
const homes = { application: createHome(program), browser: createHome(program) };
const measured = { application: [] as Figures[], browser: [] as Figures[] };
// Counts from 0 to 7, so eight rounds run and seven are kept.
for (let round = 0; round <= ROUNDS; round++) {
  const application = await measure((scope) => openApplication(scope, display, homes.application));
  const browser = await measure((scope) => openEmptyWindow(scope, display, homes.browser));
  if (round === 0) continue; // the first start of each makes its files
  measured.application.push(application);
  measured.browser.push(browser);
}
await program.end();

/**
 * Seven figures give index 3, the middle one. `map` makes a new array, so sorting leaves the
 * measured order as it was.
 */
const median = (name: "application" | "browser", figure: keyof Figures) =>
  measured[name].map((figures) => figures[figure]).sort((a, b) => a - b)[ROUNDS >> 1] ?? 0;
/**
 * The goal is worked out from the bare browser's median: a start of 400 ms gives 1.5 * 400 + 300,
 * shown as "below 900 ms".
 */
const row = (label: string, figure: keyof Figures, unit: string, goalOf?: (bare: number) => number) => {
  const [own, bare] = [median("application", figure), median("browser", figure)];
  const show = (value: number) => `${value.toFixed(value < 10 ? 2 : 0)} ${unit}`;
  const goal = goalOf ? `below ${show(goalOf(bare))}` : "";
  return { "": label, Zyravik: show(own), bare: show(bare), ratio: Number((own / bare).toFixed(2)), goal };
};
console.table([
  row("from start to a drawn window", "startMs", "ms", (bare) => 1.5 * bare + 300),
  row("memory at rest", "memoryMb", "MB"),
  row("page to core and back / bare pipe", "callMs", "ms", (bare) => 2 * bare),
]);

interface Opened {
  page: Page;
  processId: number;
  /**
   * In milliseconds since the epoch, because it is compared with a time that the page, another
   * process, has taken.
   */
  startedAt: number;
  /** One exchange with the other side, in the page or over the pipe. */
  measureCall(): Promise<number>;
}

async function measure(open: (scope: Scope) => Promise<Opened>): Promise<Figures> {
  const scope = new Scope();
  const { page, processId, startedAt, measureCall } = await open(scope);
  // The function is sent to the page as source text, so drawnTime can use nothing that is declared
  // in this module.
  const drawnAt = await page.evaluate(drawnTime);
  const callMs = await measureCall();
  await sleep(1000);
  const figures = { startMs: drawnAt - startedAt, memoryMb: memoryOf(processId), callMs };
  await scope.end();
  return figures;
}

/** When the largest part of the page was first drawn, as a time of day. */
function drawnTime(): Promise<number> {
  return new Promise((resolve) => {
    // `buffered` also delivers entries from before the observer existed; the page may have been
    // drawn long before this runs. Their startTime counts from the page's timeOrigin, so the sum
    // is a time of day.
    new PerformanceObserver((list) => {
      const last = list.getEntries().at(-1);
      if (last) resolve(performance.timeOrigin + last.startTime);
    }).observe({ type: "largest-contentful-paint", buffered: true });
  });
}

async function openApplication(scope: Scope, on: TestDisplay, home: string): Promise<Opened> {
  const startedAt = performance.timeOrigin + performance.now();
  const application = await startApplication(scope, { display: on, home });
  const page = await application.mainPage();
  const measureCall = () =>
    page.evaluate(async (count) => {
      const times: number[] = [];
      // The calls from -1000 to -1 warm up, and those from 0 to 999 are kept. The loop runs inside
      // the page, so the test driver's own messages are not in the times.
      for (let call = -count; call < count; call++) {
        const start = performance.now();
        await window.zyravik.system.getAppVersion();
        if (call >= 0) times.push(performance.now() - start);
      }
      return times.sort((a, b) => a - b)[count >> 1] ?? 0;
    }, CALLS);
  return { page, processId: application.process.pid ?? 0, startedAt, measureCall };
}

async function openEmptyWindow(scope: Scope, on: TestDisplay, profile: string): Promise<Opened> {
  const browserPath = findBrowser();
  if (!browserPath) throw new Error("No browser is installed");
  const startedAt = performance.timeOrigin + performance.now();
  const account = createOrdinaryAccount(profile, path.dirname(import.meta.dirname));
  const [program, ...args] = account.command(
    browserPath,
    `--user-data-dir=${profile}`,
    "--remote-debugging-pipe",
    "--remote-debugging-port=0",
    "--no-first-run",
    "--app=data:text/html,<title>Empty</title><p>Empty",
  );
  // The browser reads debugging commands from descriptor 3 and writes its answers to 4. The pipe
  // on stderr is for finding its debugging port.
  const child = spawn(program, args, {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    env: { PATH: process.env.PATH, DISPLAY: on.name, HOME: profile, XDG_RUNTIME_DIR: account.runtimeDirectory },
  });
  const ended = new Promise((resolve) => child.on("exit", resolve));
  let log = "";
  child.stderr?.on("data", (text) => {
    log += text;
  });
  // Port 0 lets the browser choose, and it names its choice on stderr.
  await waitUntil(() => /ws:\/\/127\.0\.0\.1:\d+/.test(log));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${/ws:\/\/127\.0\.0\.1:(\d+)/.exec(log)?.[1]}`);
  scope.after(async () => {
    await browser.close();
    child.kill();
    // The next round uses the same profile, so this browser must have gone before that one starts.
    await ended;
  });
  await waitUntil(() => browser.contexts()[0]?.pages().length);
  const [page] = browser.contexts()[0]?.pages() ?? [];
  if (!page) throw new Error("The window has gone");
  await page.waitForLoadState();
  return { page, processId: child.pid ?? 0, startedAt, measureCall: () => measurePipe(child.stdio) };
}

/** The shortest way there and back: a page that runs a script which does nothing. */
async function measurePipe(stdio: unknown[]): Promise<number> {
  // Seen from this side the ends are swapped: 4 is read and 3 is written.
  const connection = new BrowserConnection(stdio[4] as Readable, stdio[3] as Writable);
  const { browser } = connection;
  const { targetInfos } = await browser.send("Target.getTargets");
  const targetId = targetInfos.find(({ type }) => type === "page")?.targetId ?? "";
  const page = connection.session((await browser.send("Target.attachToTarget", { targetId, flatten: true })).sessionId);
  const times: number[] = [];
  // Counts as the application's loop does, so both medians rest on 1000 warmed calls.
  for (let call = -CALLS; call < CALLS; call++) {
    const start = performance.now();
    await page.send("Runtime.evaluate", { expression: "0" });
    if (call >= 0) times.push(performance.now() - start);
  }
  return times.sort((a, b) => a - b)[CALLS >> 1] ?? 0;
}

/** Returns the memory of a process and all that it started. What they share counts once. */
function memoryOf(processId: number): number {
  const parents = new Map<number, number>();
  for (const name of readdirSync("/proc").filter((entry) => /^\d+$/.test(entry))) {
    try {
      const stat = readFileSync(`/proc/${name}/stat`, "utf8");
      // The name in parentheses may itself hold spaces and parentheses, so the text is cut after
      // the last one: `812 (a (b) c) S 640 ...` leaves `S 640 ...`, whose second word is the
      // parent.
      parents.set(Number(name), Number(stat.slice(stat.lastIndexOf(")") + 2).split(" ")[1]));
    } catch {
      // The process has just ended.
    }
  }
  // Climbs from parent to parent until it meets the wanted process, or an id that is not in the
  // map, such as the 0 above the first process.
  const isOurs = (id: number): boolean => id === processId || (parents.has(id) && isOurs(parents.get(id) ?? 0));
  let kilobytes = 0;
  for (const id of parents.keys()) {
    if (!isOurs(id)) continue;
    try {
      // Pss divides a shared page among the processes that map it, so the sum holds it once. A
      // file without that line adds 0.
      kilobytes += Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${id}/smaps_rollup`, "utf8"))?.[1] ?? 0);
    } catch {
      // It has just ended.
    }
  }
  return kilobytes / 1024;
}
