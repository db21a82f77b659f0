import { execFile } from "node:child_process";
import { copyFileSync, globSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { promisify } from "node:util";
import { ZipFile } from "node:zlib";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../../desktop/browser/find-browser.ts";
import { securityEntry } from "../../scripts/release/update-package.ts";
import {
  type ApplicationOptions,
  createHome,
  type Owner,
  type RunningApplication,
  startApplication,
} from "./browser.ts";
import { waitUntil } from "./wait.ts";

/** The steps of an update copy the whole program, which takes a busy machine long. */
const SLOW_STEP_TIMEOUT_MS = 300_000;

export const waitForSlowStep = (condition: () => unknown): Promise<void> =>
  waitUntil(condition, { timeoutMs: SLOW_STEP_TIMEOUT_MS, intervalMs: 100 });

const run = promisify(execFile);

/** Runs a file of `scripts/` and returns the lines that it printed. */
export async function runScript(name: string, ...args: string[]): Promise<string[]> {
  const { stdout } = await run(process.execPath, [path.resolve(import.meta.dirname, "../../scripts", name), ...args]);
  return stdout.trim().split("\n");
}

/**
 * Packages the program with the options of `npm run package`, and unpacks it as a user does. That takes seconds: do it
 * once in a test file, and make other versions with `deriveUpdatePackage`.
 */
export async function packageProgram(t: Owner, ...options: string[]) {
  const folder = createHome(t);
  const [archive = "", updatePackage = ""] = await runScript(
    "package.ts",
    "--output",
    folder,
    "--no-compression",
    ...options,
  );
  const installDir = mkdtempSync(path.join(os.tmpdir(), "zyravik in a place of its own-"));
  t.after(() => rmSync(installDir, { recursive: true, force: true, maxRetries: 5 }));
  await run("tar", ["-xf", archive, "-C", installDir, "--strip-components=1"]);
  return { installDir, updatePackage };
}

/** A copy of an update package under another version number, with some files replaced. */
export function deriveUpdatePackage(original: string, version: string, files: Record<string, string> = {}): string {
  const derived = path.join(path.dirname(original), `${version}.zip`);
  copyFileSync(original, derived);
  const archive = ZipFile.openSync(derived, { writable: true });
  for (const [name, content] of Object.entries({
    "app/package.json": JSON.stringify({ version, type: "module" }),
    [securityEntry("build")]: JSON.stringify({ version, buildId: crypto.randomUUID() }),
    ...files,
  })) {
    archive.addSync(name, Buffer.from(content));
  }
  archive.closeSync();
  return derived;
}

/** As `startApplication`, but its data directory is `data` in the installation. What it starts ends with the test. */
export async function startPackagedProgram(
  t: Owner,
  installDir: string,
  { home = createHome(t), environment, ...options }: ApplicationOptions = {},
): Promise<RunningApplication> {
  // An installed program opens no debugging port, but it takes the first browser on the search path.
  const programs = path.join(home, "bin");
  mkdirSync(programs, { recursive: true });
  const browser = `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`;
  writeFileSync(path.join(programs, "chromium"), browser, { mode: 0o755 });
  const PATH = programs + path.delimiter + (environment?.PATH ?? process.env.PATH);
  const application = await startApplication(t, {
    ...options,
    home,
    installDir,
    environment: { ZYRAVIK_DEV_STORE_DIR: "", ...environment, PATH },
  });
  t.after(async () => {
    await waitUntil(() => !killProcessesOf(home));
    // What was still running has written there again.
    for (const folder of [home, installDir]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  return application;
}

/**
 * Ends everything that runs in a test's home: an update or a restart leaves processes without a parent. False when
 * there is nothing to end.
 */
export function killProcessesOf(home: string): boolean {
  const killed = globSync("/proc/[0-9]*").filter((entry) => {
    try {
      const isOurs = readFileSync(`${entry}/environ`, "utf8").split("\0").includes(`HOME=${home}`);
      return isOurs && process.kill(Number(path.basename(entry)), "SIGKILL");
    } catch {
      return false; // it has ended, or is another user's
    }
  });
  return killed.length > 0;
}

/** Waits for a window that the test has not started itself, by a pattern for its browser's profile. */
export async function connectToWindow(t: Owner, profilePattern: string): Promise<Page> {
  let page: Page | undefined;
  const tried = new Set<string>();
  await waitForSlowStep(async () => {
    for (const file of globSync(path.join(profilePattern, "DevToolsActivePort"))) {
      const [, port, address] = readFileSync(file, "utf8").match(/^(\d+)\n(.+)/) ?? [];
      if (!address || tried.has(address)) continue;
      tried.add(address);
      // A browser that has ended leaves the file behind.
      const browser = await chromium
        .connectOverCDP(`ws://127.0.0.1:${port}${address}`, { timeout: SLOW_STEP_TIMEOUT_MS })
        .catch(() => null);
      const context = browser?.contexts()[0];
      if (!context) continue;
      t.after(() => browser.close());
      context.setDefaultTimeout(SLOW_STEP_TIMEOUT_MS);
      context.on("dialog", () => {}); // the application answers the browser's questions itself
      page = context.pages()[0] ?? (await context.waitForEvent("page"));
    }
    return page;
  });
  return page as Page;
}

/** Presses a button that closes its window, which may be gone before the click is acknowledged. */
export async function pressToClose(page: Page, name: string | RegExp): Promise<void> {
  const button = page.getByRole("button", { name });
  await button.waitFor();
  await button.click().catch(() => {}); // a click that was lost leaves the window open, and fails below
  await waitUntil(() => page.isClosed());
}
