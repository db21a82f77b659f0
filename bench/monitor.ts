/**
 * Whether the monitor's figures agree with the server's own tools, and what watching costs: on the server beside top
 * and btop, and on this machine with ten tabs to ten servers.
 */
import { type ChildProcess, execFile, spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import type { MonitorData } from "../bridge/records/monitoring.ts";
import { createHome, startApplication } from "../tests/support/browser.ts";
import { collectorsOn } from "../tests/support/collectors.ts";
import { startSshServer } from "../tests/support/ssh-server.ts";
import { ownProcessorSeconds, processorSeconds } from "./processor-time.ts";
import { connect, ends, median, report, scope } from "./workbench.ts";

const TABS = 10;
/**
 * Used for the recording in the page and for the interval of top, so that both average over the
 * same span.
 */
const TRUTH_SECONDS = 8;
const COST_SECONDS = 30;
/** A collector that nobody follows ends after a minute. */
const IDLE_STOP_MS = 65_000;
const MIB = 1024 * 1024;

try {
  const servers = await Promise.all(Array.from({ length: TABS }, () => startSshServer(scope)));
  const application = await startApplication(scope);
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  // Saves a connection under a name made from the index, then opens it by that name and returns
  // the id of its session.
  const connectTo = async (index: number) => {
    const connection = servers[index]?.connection({ name: `bench ${index}` });
    if (connection) await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), connection);
    return connect(page, `bench ${index}`);
  };

  const first = await connectTo(0);
  await compareFigures(page);
  // Runs while only the first server has a tab, and counts only the collectors of that server.
  await compareCostOnServer(servers.slice(0, 1).flatMap(collectorsOn).map(Number));

  const sessions = [first];
  for (let index = 1; index < TABS; index += 1) sessions.push(await connectTo(index));
  const core = application.process.pid ?? 0;
  // The second clock includes the core and all its descendants, so the difference is what the
  // other processes use: 12 % in all with 3 % for the core leaves 9 % for the window.
  const shares = async () => {
    const [ofCore = 0, ofAll = 0] = await sharesOfOneProcessor([
      () => ownProcessorSeconds(core),
      () => processorSeconds(core),
    ]);
    return { core: ofCore, window: ofAll - ofCore };
  };
  // Ten tabs cost something without figures too, above all soon after they were opened.
  await page.evaluate(followServers, { stopped: sessions, started: [] });
  await sleep(IDLE_STOP_MS);
  const without = await shares();
  // As after a look into each tab: one is on show, and the others' collectors go on for a minute.
  await page.evaluate(followServers, { stopped: sessions.slice(0, -1), started: sessions });
  await sleep(5000);
  // Counted before the 30 s of measuring and printed with the result, as the cost only means
  // something beside the number of collectors running.
  const watched = servers.filter((server) => collectorsOn(server).length > 0).length;
  const withFigures = await shares();
  for (const part of ["core", "window"] as const) {
    const figure = `${(withFigures[part] - without[part]).toFixed(1)} % (${withFigures[part].toFixed(1)} %)`;
    report(`${watched} collectors, of one processor: the ${part}`, figure, "next to nothing");
  }
} finally {
  for (const end of ends) await end();
}
process.exit();

/** Under the load of two busy threads. The test server is this machine, so its tools run here. */
async function compareFigures(page: Page): Promise<void> {
  // The first of the two loops is also the busy process whose own figure is compared below.
  const load = [0, 1].map(() => start("sh", ["-c", "while :; do :; done"]));
  await sleep(3000);
  // The first report of top covers the time since the machine started, so two are requested; the
  // second covers the same seconds as the recording.
  const [records, top] = await Promise.all([
    page.evaluate(recordFor, TRUTH_SECONDS),
    output("top", "-b", "-n", "2", "-d", `${TRUTH_SECONDS}`, "-p", `${load[0]?.pid}`),
  ]);
  // Read while the load still runs and right after the last record, so that memory and disk have
  // had little time to change.
  const [free, df] = await Promise.all([output("free", "-b"), output("df", "-B1", "--output=used", "/")]);
  for (const program of load) program.kill();

  // Records can repeat a processor sample, so one is kept for each timestamp; otherwise a repeated
  // sample would weigh double.
  const frames = [...new Map(records.map(({ cpu }) => [cpu.timestamp, cpu])).values()];
  const sumOf = (value: (cpu: MonitorData["cpu"]) => number) => frames.reduce((sum, cpu) => sum + value(cpu), 0);
  // Weighted by the length of each sample: 50 % over 1000 ms and 80 % over 2000 ms give 70 %, not
  // 65 %.
  const usage = sumOf((cpu) => cpu.usage * cpu.sampleWindowMs) / sumOf((cpu) => cpu.sampleWindowMs);
  // Takes the last match, which belongs to the second report.
  const [, idle, waiting] = [...top.matchAll(/([\d.]+) id, *([\d.]+) wa/g)].at(-1) ?? [];
  // Waiting for the disk counts as not busy: 70 idle and 2 waiting leave 28 %.
  compare("CPU, beside top", usage, 100 - Number(idle) - Number(waiting), "%");

  const rows = records.flatMap(({ topProcesses }) => topProcesses.filter(({ pid }) => pid === `${load[0]?.pid}`));
  // With `-p` the last line is the row of the one process. It is trimmed first because leading
  // blanks would shift the columns; the ninth is its CPU share.
  const topRow = top.trim().split("\n").at(-1)?.trim().split(/\s+/);
  compare("a busy process, beside top", median(rows.map(({ cpu }) => Number(cpu))), Number(topRow?.[8]), "%");

  const { memory, disk } = records.at(-1) ?? {};
  compare(
    "memory in use, beside free",
    Number(memory?.used) / MIB,
    Number(/Mem: +\d+ +(\d+)/.exec(free)?.[1]) / MIB,
    "MiB",
  );
  const root = disk?.partitions.find(({ mountPoint }) => mountPoint === "/");
  compare("disk in use, beside df", Number(root?.used) / MIB, Number(/\d+/.exec(df)?.[0]) / MIB, "MiB");
}

async function compareCostOnServer(collectors: number[]): Promise<void> {
  const top = start("top", ["-b", "-d", "1"]);
  // btop needs a terminal, which `script` provides, with a fixed size so that it has the same
  // amount to draw in each run. The pid is that of `script`, but `processorSeconds` adds its
  // children.
  const btop = start("script", ["-qc", "stty cols 120 rows 40; exec btop --utf-force", "/dev/null"]);
  await sleep(2000);
  const [ours = 0, topShare = 0, btopShare = 0] = await sharesOfOneProcessor([
    () => collectors.reduce((sum, pid) => sum + processorSeconds(pid), 0),
    () => processorSeconds(top.pid ?? 0),
    () => processorSeconds(btop.pid ?? 0),
  ]);
  for (const [name, program, theirs] of [
    ["top -b -d 1", top, topShare],
    ["btop", btop, btopShare],
  ] as const) {
    const figure = `${(ours / theirs).toFixed(2)} (${ours.toFixed(2)} to ${theirs.toFixed(2)} %)`;
    // An exit code means that the program ended before it was stopped here, for example because
    // btop is not installed, so its share would say nothing.
    report(`the collectors' CPU time, beside ${name}`, program.exitCode === null ? figure : "it did not run", "");
    program.kill();
  }
}

function compare(name: string, ours: number, theirs: number, unit: string): void {
  report(name, `${(ours / theirs).toFixed(2)} (${ours.toFixed(0)} to ${theirs.toFixed(0)} ${unit})`, "0.95 to 1.05");
}

/** Returns how much of one processor each program uses, in percent, all measured over the same time. */
async function sharesOfOneProcessor(clocks: (() => number)[]): Promise<number[]> {
  // All clocks are read before the wait and again after it. A program that used 3 s of processor
  // time in 30 s has a share of 10 %.
  const before = clocks.map((seconds) => seconds());
  await sleep(COST_SECONDS * 1000);
  return clocks.map((seconds, index) => ((seconds() - (before[index] ?? 0)) / COST_SECONDS) * 100);
}

/**
 * Runs in the page. It starts before it stops, so an id in both lists ends up stopped after having
 * been followed for a moment.
 */
function followServers({ started, stopped }: Record<"started" | "stopped", string[]>): void {
  for (const id of started) window.zyravik.monitor.start(id);
  for (const id of stopped) window.zyravik.monitor.stop(id);
}

/**
 * Runs in the page and takes the records of whichever sessions send them, so it fits a time when
 * one session is followed.
 */
async function recordFor(seconds: number): Promise<MonitorData[]> {
  const records: MonitorData[] = [];
  const unsubscribe = window.zyravik.monitor.onData((_sessionId, data) => void records.push(data));
  await new Promise((resolve) => setTimeout(resolve, seconds * 1000));
  unsubscribe();
  return records;
}

function start(program: string, args: string[]): ChildProcess {
  // A fresh home keeps personal settings of top or btop from changing what they do and cost.
  const env = { PATH: process.env.PATH, HOME: createHome(scope), TERM: "xterm" };
  const child = spawn(program, args, { env, stdio: ["pipe", "ignore", "ignore"] });
  scope.after(() => child.kill());
  return child;
}

async function output(program: string, ...args: string[]): Promise<string> {
  // The C locale fixes the labels and the decimal point that the patterns in `compareFigures` look
  // for. A program that exits with an error makes this reject.
  return (await promisify(execFile)(program, args, { env: { PATH: process.env.PATH, LC_ALL: "C" } })).stdout;
}
