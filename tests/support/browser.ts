import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, lstatSync, mkdirSync, mkdtempSync, readFileSync, readlinkSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { type BrowserContext, chromium, type Page } from "playwright-core";
import { startCommand } from "../../main/update/program-layout.ts";
import { startDisplay, type TestDisplay } from "./display.ts";
import { createOrdinaryAccount, giveToOrdinaryAccount } from "./ordinary-account.ts";
import { LONGEST_WAIT_MS, waitUntil } from "./wait.ts";

/** Ends everything that was started for it. Usually a test. */
export type Owner = { after(cleanup: () => unknown): void };

export interface ApplicationOptions {
  display?: TestDisplay;
  /** A folder that an earlier start used; without it the application starts for the first time. */
  home?: string;
  environment?: Record<string, string>;
  args?: string[];
  /** Of a packaged program, to start in place of the source tree; see `startPackagedProgram`. */
  installDir?: string;
  /** False where the system forbids ordinary programs to make a sandbox, which the browser then misses. */
  canMakeSandbox?: boolean;
}

export interface RunningApplication {
  display: TestDisplay;
  /** Holds all that the application keeps: its data directory `data`, its logs in `tmp`. */
  home: string;
  process: ChildProcess;
  /** What it wrote to the terminal. */
  output(): string;
  /** The page of its first window, as soon as it is there. */
  mainPage(): Promise<Page>;
  /** The pages of all its windows. */
  pages(): Page[];
  /** As the system does for want of memory. Called again, it ends the next browser as soon as that begins to start. */
  killBrowser(): Promise<void>;
  exitCode: Promise<number | null>;
}

const MOUSE_ATTEMPTS = 20;
const MOUSE_ATTEMPT_MS = 1500;

const DESCRIBE_TIMEOUT_MS = 5000;
/** A page that the driver sees is there by then, unless the application is still starting. */
const FIND_PAGE_MS = 10_000;

const root = path.resolve(import.meta.dirname, "../..");

/** The pages of the applications that the current test has started. */
let openPages: (() => Page[])[] = [];

// Where a test fails only now and then, its message alone seldom tells why.
if (process.env.NODE_TEST_CONTEXT) {
  afterEach(async (t) => {
    const pages = openPages.flatMap((pages) => pages());
    openPages = [];
    if ("passed" in t && t.passed) return;
    for (const page of pages) console.error(`Shown when "${t.name}" failed:\n${await describe(page)}`);
  });
}

/** What a user would see of a page, and what has the focus there. */
async function describe(page: Page): Promise<string> {
  const timeout = DESCRIBE_TIMEOUT_MS;
  const focus = page.locator(":focus").evaluate((element) => element.outerHTML.slice(0, 200), undefined, { timeout });
  const texts = ["body", ".xterm-rows:visible"].map((shown) => page.locator(shown).first().innerText({ timeout }));
  const answers = await Promise.all([focus, ...texts].map((answer) => answer.catch(() => "(no answer)")));
  return answers.join("\n").replaceAll(/\s*\n\s*/g, "\n");
}

/** Ends the renderer process of a page; the application shows its window again. */
export async function crashPage(page: Page): Promise<void> {
  const crashed = page.waitForEvent("crash");
  const session = await page.context().newCDPSession(page);
  session.send("Page.crash").catch(() => {}); // nobody is left to answer
  await crashed;
}

/**
 * Starts the application as a user does, with an ordinary account, a screen and a home of its own. Its windows can be
 * driven from here; all of it ends with the test.
 */
export async function startApplication(t: Owner, options: ApplicationOptions = {}): Promise<RunningApplication> {
  const display = options.display ?? (await startDisplay(t));
  const home = options.home ?? createHome(t);
  const started = launch(home, display, options);
  t.after(async () => {
    started.process.kill("SIGTERM");
    await started.exitCode;
  });

  let context: BrowserContext | undefined;
  openPages.push(() => context?.pages() ?? []);
  const profile = profileIn(home, options.installDir !== undefined);
  const killBrowser = browserKiller(profile);
  const portFile = path.join(profile, "DevToolsActivePort");
  rmSync(portFile, { force: true });
  const connect = async () => {
    // The file is there for a moment before its lines are.
    const readPort = () => existsSync(portFile) && readFileSync(portFile, "utf8").match(/^\d+(?=\n)/)?.[0];
    await waitUntil(() => readPort() || started.process.exitCode !== null);
    const port = readPort();
    if (!port) throw new Error(`The application ended: ${started.output()}`);
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: LONGEST_WAIT_MS });
    t.after(() => browser.close());
    context = browser.contexts()[0];
    context?.setDefaultTimeout(LONGEST_WAIT_MS);
    // The application answers the browser's questions itself.
    context?.on("dialog", () => {});
  };
  return {
    ...started,
    display,
    home,
    pages: () => context?.pages() ?? [],
    async killBrowser() {
      context = undefined;
      await killBrowser();
      rmSync(portFile, { force: true });
    },
    async mainPage() {
      const isNew = !context;
      const isShown = () => context?.pages().some((page) => page.url().startsWith("https://zyravik.localhost/"));
      await waitUntil(async () => {
        if (!context) await connect();
        // A driver that has connected while a page was still crashing does not see the next one.
        const isFound = await waitUntil(isShown, { timeoutMs: FIND_PAGE_MS }).then(
          () => true,
          () => false,
        );
        if (!isFound && isNew) context = undefined;
        return isFound;
      });
      const pages = context?.pages() ?? [];
      const [page] = pages;
      if (!page) throw new Error("The window has gone again");
      // After a crash the driver has to connect again to reach the new page.
      for (const fragile of pages) {
        fragile.once("crash", () => {
          context = undefined;
        });
      }
      await page.waitForLoadState();
      if (isNew) await waitForMouseInput(page);
      return page;
    },
  };
}

/**
 * Now and then the browser answers the first mouse event that a driver sends to a new window only with the next one,
 * and a click waits for ever. Real keys and a real mouse work meanwhile. So the first ones come from sessions that can
 * be given up, until one has reached the page.
 */
export async function waitForMouseInput(page: Page): Promise<void> {
  const moveMouse = async (x: number) => {
    const session = await page.context().newCDPSession(page);
    const arrival = await page.evaluateHandle(() => ({
      done: new Promise((resolve) => addEventListener("mousemove", resolve, { capture: true, once: true })),
    }));
    await session.send("Input.dispatchMouseEvent", { type: "mouseMoved", x, y: 1 });
    await arrival.evaluate(({ done }) => done.then(() => {}));
    await session.detach();
    return true;
  };
  for (let attempt = 1; attempt <= MOUSE_ATTEMPTS && !page.isClosed(); attempt += 1) {
    if (await Promise.race([moveMouse(attempt).catch(() => false), sleep(MOUSE_ATTEMPT_MS, false)])) return;
  }
}

/** The function returned ends the browser that uses the profile, or else the next one. */
export function browserKiller(profile: string): () => Promise<void> {
  const lock = path.join(profile, "SingletonLock");
  let former = "";
  return async () => {
    const isNew = () => lstatSync(lock, { throwIfNoEntry: false }) && readlinkSync(lock) !== former;
    await waitUntil(isNew);
    // It reads "name of the computer-process".
    former = readlinkSync(lock);
    process.kill(Number(former.slice(former.lastIndexOf("-") + 1)), "SIGKILL");
  };
}

/** Where the application in this home has its browser's profile. */
export const profileIn = (home: string, isPackaged: boolean): string =>
  path.join(home, isPackaged ? ".config/Zyravik" : "data", "browser");

/** A home for several starts of one test. The application may read and write there. */
export function createHome(t: Owner): string {
  const home = mkdtempSync(path.join(os.tmpdir(), "zyravik-"));
  giveToOrdinaryAccount(home);
  t.after(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  return home;
}

function launch(home: string, display: TestDisplay, options: ApplicationOptions) {
  const { environment, args = [], installDir, canMakeSandbox } = options;
  mkdirSync(path.join(home, "tmp"), { recursive: true });
  if (installDir) giveToOrdinaryAccount(installDir);
  const account = createOrdinaryAccount(home, root, { canMakeSandbox });
  const [program, ...programArgs] = installDir
    ? startCommand(installDir)
    : [path.join(account.program, "node_modules/.bin/node"), path.join(account.program, "main/app/launch.js")];
  const [command, ...commandArgs] = account.command(program, ...programArgs, ...args);
  const child = spawn(command, commandArgs, {
    stdio: ["ignore", "pipe", "pipe"],
    env: {
      PATH: process.env.PATH,
      LANG: process.env.LANG ?? "C.UTF-8",
      DISPLAY: display.name,
      HOME: home,
      TMPDIR: path.join(home, "tmp"),
      XDG_RUNTIME_DIR: account.runtimeDirectory,
      ZYRAVIK_DEV_STORE_DIR: path.join(home, "data"),
      ZYRAVIK_DEVTOOLS_PORT: "0",
      ...environment,
    },
  });
  let output = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (text) => {
      output += text;
    });
  }
  const exitCode = new Promise<number | null>((resolve) => child.on("exit", resolve));
  return { process: child, exitCode, output: () => output };
}
