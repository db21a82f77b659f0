/**
 * How close the application's terminals come to what is possible: to the same widget alone in a page, and to
 * OpenSSH's own client. Everything is measured in one run, on one screen.
 */
import { spawn } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium, type Page } from "playwright-core";
import { build, type Rolldown } from "vite";
import { startApplication } from "../tests/support/browser.ts";
import { type SshServer, startSshServer } from "../tests/support/ssh-server.ts";
import { compareMoves } from "./moved-tab.ts";
import { processorSeconds } from "./processor-time.ts";
import { connect, echoTime, ends, median, report, scope } from "./workbench.ts";

const MB = 1_000_000;
const LOG_COPIES = 10;
const ROUNDS = 3;
/**
 * The monitor of a tab that was left, or of a minimised window, runs on for a minute; then its garbage is collected.
 */
const SETTLE_MS = 90_000;
const IDLE_SAMPLES = 5;
/** The system counts processor time in hundredths of a second. */
const IDLE_SAMPLE_SECONDS = 5;

let log = "";
// Stops after the first whole line that reaches 10 MB. The text is plain ASCII, so its length in
// characters is also its size in bytes.
for (let line = 0; log.length < 10 * MB; line += 1) {
  log += `13:54:${line % 60} \x1b[32m200\x1b[0m GET /api/products?page=${line} ${line % 97} ms 198.51.100.${line % 255}\n`;
}

try {
  const server = await startSshServer(scope);
  writeFileSync(join(server.home, "log"), log.repeat(LOG_COPIES));
  const application = await startApplication(scope);
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), server.connection({ name: "bench" }));

  const first = await connect(page);
  const plain = await openPlainTerminal(application.display.name);
  // The size of the visible terminal, passed to the widget alone so that both have the same area
  // to fill.
  const area = await page.locator(".terminal-pane__screen:visible").boundingBox();
  const ours: number[] = [];
  const theirs: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Each page is brought to the front before its turn, since a browser slows down pages that are
    // hidden.
    await plain.bringToFront();
    // The widget alone has no terminal driver behind it to turn a newline into a carriage return
    // and a newline, so that is done here.
    const input = [log.replaceAll("\n", "\r\n"), LOG_COPIES, area?.width, area?.height];
    theirs.push(await plain.evaluate((given) => (globalThis as never as PlainTerminal).feed(...given), input));
    await page.bringToFront();
    // The answers are 57, 58 and 59: a row left from an earlier round cannot pass for the end of
    // this one.
    ours.push(await showLog(page, `${57 + round}`));
  }
  // Closed now, so that it takes no processor time from the measurements below.
  await plain.context().browser()?.close();
  // Ten copies of 10 MB in a median of 2000 ms give 50 MB/s. The ratio divides the widget's time
  // by ours, so 1400 ms against 2000 ms gives 0.70.
  const speed = (times: number[]) => `${((LOG_COPIES * log.length) / MB / (median(times) / 1000)).toFixed(0)} MB/s`;
  const ratio = (median(theirs) / median(ours)).toFixed(2);
  report("cat of 100 MB, beside the widget alone", `${ratio} (${speed(ours)} to ${speed(theirs)})`, "0.70 or more");

  const second = await connect(page);
  const ssh = await echoOfOpenSsh(server);
  const idle = await echoTime(page, second);
  const moved = await compareMoves(application, page);
  // The first session is flooded while the echo is measured in the second, which shows what one
  // tab costs another.
  await page.evaluate((id) => window.zyravik.ssh.write(id, "while :; do cat log; done\r"), first);
  await sleep(1000);
  const flooded = await echoTime(page, second);
  const movedBesideFlood = await compareMoves(application, page);
  // Ctrl+C ends the loop; otherwise the flood would run on into the switching and idle
  // measurements.
  await page.evaluate((id) => window.zyravik.ssh.write(id, "\x03"), first);
  // OpenSSH's echo time is subtracted, which leaves what the application adds to the same server's
  // answer.
  report("key to echo, above OpenSSH", `${(idle - ssh).toFixed(1)} ms`, "5 ms or less");
  report("the same while another tab is flooded", `${(flooded - ssh).toFixed(1)} ms`, "5 ms or less");

  report("a tab moved out, beside an empty window", moved, "1.5 or less");
  report("the same while another tab is flooded", movedBesideFlood, "1.5 or less");

  for (let tab = 3; tab <= 10; tab += 1) await connect(page);
  for (const name of ["switching tabs, the first time", "the same again"]) {
    const switches: number[] = [];
    for (let tab = 1; tab <= 9; tab += 1) switches.push(await page.evaluate(switchTab, tab));
    report(name, `${median(switches).toFixed(0)} ms`, "50 ms or less");
  }

  // A page with a test driver attached always counts as visible and focused, so the driver is detached.
  await page.context().browser()?.close();
  const { input } = application.display;
  // Read before the window is minimised, because it is then no longer the active one, and its id
  // is needed to bring it back.
  const windowId = input("getactivewindow");
  input("windowminimize", "--sync", windowId);
  // The widget alone is measured while the minimised application settles. Its samples take about
  // 28 seconds, well within the 90 that both wait for.
  const [bare] = await Promise.all([idleShareOfPlainTerminal(application.display.name, area), sleep(SETTLE_MS)]);
  const minimised = await idleShare(application.process.pid ?? 0);
  input("windowactivate", "--sync", windowId);
  const shown = await idleShare(application.process.pid ?? 0);
  report("ten idle tabs, of one processor", `${shown} % (the widget alone ${bare} %)`, "the widget's or less");
  report("the same, minimised", `${minimised} %`, "under 1 %");
} finally {
  for (const end of ends) await end();
}
process.exit();

/**
 * What the plain page offers on its global object. The calls run inside that page, hence the casts
 * where they are made.
 */
interface PlainTerminal {
  feed(...given: unknown[]): Promise<number>;
  blink(): void;
}

async function openPlainTerminal(display: string): Promise<Page> {
  const input = join(import.meta.dirname, "plain-terminal/index.html");
  // With `write` off the build stays in memory, and the route below answers the page's requests
  // from it.
  const options = { write: false, target: "esnext", rolldownOptions: { input } } as const;
  const built = (await build({
    configFile: false,
    root: join(input, ".."),
    logLevel: "error",
    build: options,
  })) as Rolldown.RolldownOutput;
  // Chunks carry their text in `code`, other files in `source`.
  const files = new Map(built.output.map((file) => [file.fileName, file.type === "chunk" ? file.code : file.source]));
  const env = { ...process.env, DISPLAY: display };
  // Chromium refuses to start as root while its sandbox is on.
  const args = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", headless: false, env, args });
  scope.after(() => browser.close());
  const page = await browser.newPage({ viewport: { width: 1300, height: 800 } });
  await page.route("https://plain.localhost/**", (route) => {
    // The bare address has an empty path, which stands for index.html.
    const name = new URL(route.request().url()).pathname.slice(1) || "index.html";
    const contentType = { js: "text/javascript", css: "text/css", html: "text/html" }[name.split(".").at(-1) ?? ""];
    return route.fulfill({ body: Buffer.from((files.get(name) as string) ?? ""), contentType });
  });
  await page.goto("https://plain.localhost/");
  return page;
}

/** The milliseconds from Enter until the last line of the log and the one after it stand in the terminal. */
async function showLog(page: Page, answer: string): Promise<number> {
  // Typed without Enter, so that the watcher can be set first. The typed line holds the sum and
  // not its result, so no row equals the answer until the shell has run echo.
  await page.keyboard.type(`clear; cat log; echo $((${answer} + 0))`);
  // Not awaited here: the clock has to start before Enter is pressed, and the promise is returned
  // at the end.
  const shown = page.locator(".xterm-rows:visible").evaluate(
    (rows, last) =>
      new Promise<number>((resolve) => {
        const startedAt = performance.now();
        // Reading the rows more often would slow the page down.
        const timer = setInterval(() => {
          if (![...rows.children].some(({ textContent }) => textContent === last)) return;
          clearInterval(timer);
          resolve(performance.now() - startedAt);
        }, 20);
      }),
    answer,
  );
  await page.keyboard.press("Enter");
  return shown;
}

async function echoOfOpenSsh(server: SshServer): Promise<number> {
  const options = ["StrictHostKeyChecking=no", "UserKnownHostsFile=/dev/null", "LogLevel=ERROR"].flatMap((option) => [
    "-o",
    option,
  ]);
  const target = ["-p", String(server.port), "-i", server.createKey().path, `${server.username}@${server.host}`];
  const client = spawn("ssh", ["-tt", ...options, ...target], { stdio: ["pipe", "pipe", "inherit"] });
  // Gives the login and the prompt time to arrive, or their output would be taken for the first
  // echo.
  await sleep(2000);
  const times: number[] = [];
  for (let key = 0; key < 100; key += 1) {
    const startedAt = performance.now();
    client.stdin.write("a");
    await new Promise((resolve) => client.stdout.once("data", resolve));
    times.push(performance.now() - startedAt);
    // A pause between keys, so that each echo is measured on a quiet connection.
    await sleep(20);
  }
  client.kill();
  return median(times);
}

/** The milliseconds from the choice of a tab until it has been painted. */
function switchTab(tab: number): Promise<number> {
  const startedAt = performance.now();
  document.querySelectorAll<HTMLElement>('[role="tab"]')[tab]?.click();
  // The frame callback runs just before the page is painted, and the timeout set within it runs
  // afterwards.
  return new Promise((resolve) =>
    requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - startedAt))),
  );
}

async function idleShareOfPlainTerminal(display: string, area: { width: number; height: number } | null) {
  const plain = await openPlainTerminal(display);
  // Only a prompt is fed, in the same area, so that what remains to be measured is an idle
  // terminal.
  const input = ["$ ", 1, area?.width, area?.height];
  await plain.evaluate((given) => (globalThis as never as PlainTerminal).feed(...given), input);
  await plain.evaluate(() => (globalThis as never as PlainTerminal).blink());
  const browser = plain.context().browser();
  const processes = await (await browser?.newBrowserCDPSession())?.send("SystemInfo.getProcessInfo");
  // Takes the browser's main process, as the application is also measured from its main process.
  const share = await idleShare(processes?.processInfo.find(({ type }) => type === "browser")?.id ?? 0);
  await browser?.close();
  return share;
}

/**
 * In percent of one processor: the median of some samples, since a browser does its own chores in its first minutes.
 */
async function idleShare(pid: number): Promise<string> {
  // Lets the work of starting or of changing the window die down before the first sample.
  await sleep(3000);
  const shares: number[] = [];
  for (let sample = 0; sample < IDLE_SAMPLES; sample += 1) {
    const before = processorSeconds(pid);
    await sleep(IDLE_SAMPLE_SECONDS * 1000);
    // 0.05 seconds of processor time in a sample of 5 seconds make 1 percent. One hundredth of a
    // second is therefore 0.2 percent, the finest step a sample can show.
    shares.push((100 * (processorSeconds(pid) - before)) / IDLE_SAMPLE_SECONDS);
  }
  return median(shares).toFixed(1);
}
