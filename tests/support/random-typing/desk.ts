import { spawn } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { startApplication } from "../browser.ts";
import { connectInEnglish } from "../connected-window.ts";
import { startDelayRelay } from "../delay-relay.ts";
import { end, startDisplay, type TestDisplay } from "../display.ts";
import { dropFiles } from "../drop-files.ts";
import { moveTabOut } from "../move-tab.ts";
import { startSshServer } from "../ssh-server.ts";
import { waitUntil } from "../wait.ts";
import type { Desk } from "./interruptions.ts";
import { Typist } from "./typist.ts";

/** A line that has not run so long after the last key will not do so any more. */
const LATEST_RUN_MS = 4000;
/** As long as it takes to read the sign that keys were not taken. */
const READ_SIGN = ["sleep", "1.7"];

/** The shells write down there what they run. */
const BASHRC = `
run() { echo "$*" >> ~/ran; }
command_not_found_handle() { echo "unknown: $*" >> ~/ran; }
`;

type Random = (limit: number) => number;

const rowsOf = (page: Page) => page.locator(".xterm-rows:visible");
const terminalOf = (page: Page) => page.locator(".terminal-pane:visible");
const isReady = async (page: Page) => (await rowsOf(page).innerText()).trim().endsWith("tester$");
const isEnded = async (page: Page) => (await rowsOf(page).innerText()).trim().endsWith("Press Enter to reconnect");

/** Somebody at two windows with shells and one of another program, and what happens there. */
export async function openDesk(t: TestContext, random: Random) {
  const { server, display, windowManager, application, ownPage, secondPage } = await openShells(t, random);
  const typist = new Typist(display, random);
  const second = await typist.settle(secondPage, 1150);
  await ownPage.getByRole("tab", { name: "shop" }).first().click();
  const own = await typist.settle(ownPage, 0);
  const pages = [secondPage, ownPage];
  /** With the shells. The one in which he types comes last. */
  const tabs = [secondPage.getByRole("tab").last(), ...[2, 1].map((place) => ownPage.getByRole("tab").nth(place))];
  const bar = ownPage.getByRole("combobox", { name: "Command" });
  const notes = ownPage.locator(`[role=grid] [data-path="${path.join(server.home, "notes.txt")}"]`);
  const question = ownPage.getByRole("dialog", { name: "File already exists" });
  const upload = path.join(application.home, "notes.txt");
  writeFileSync(upload, "of this computer");
  const { message, clipboard } = await startOtherPrograms(t, display);
  const signs = await watchSigns(pages);

  let events: Promise<unknown>[] = [];
  const soon = (act: () => unknown) => () => void events.push(sleep(random(2000)).then(act));
  const desk: Desk = {
    typist,
    own,
    second,
    other: { id: message, point: ["mousemove", "2400", "450"] },
    switchKeys: windowManager === "xfwm4" ? ["alt+Tab", "super+Tab"] : ["alt+Tab"],
    tab: await typist.wayTo(ownPage.locator(".tab.is-active")),
    file: await typist.wayTo(notes),
    askQuestion: soon(async () => {
      if (!(await notes.isVisible())) return;
      await dropFiles(notes, [upload]);
      await question.waitFor();
    }),
    holdUpPage: soon(() => ownPage.evaluate(keepBusy)),
    holdUpCore: soon(async () => {
      application.process.kill("SIGSTOP");
      await sleep(1500);
      application.process.kill("SIGCONT");
    }),
    dropLinks: soon(async () => {
      server.dropLinks();
      // At once for both: he may connect one again while the other is still to show it. Where the files were just being
      // listed, it connects again by itself.
      await Promise.all(
        pages.map((page) => waitUntil(() => isEnded(page), { timeoutMs: LATEST_RUN_MS }).catch(() => {})),
      );
    }),
    raiseSecond: soon(() => typist.do(["windowactivate", "--sync", second.id])),
    hangClipboard: () => void clipboard.kill("SIGSTOP"),
  };
  await typist.do([...READ_SIGN, ...typist.clickInto(own)]);

  let known = 0;
  const readRan = () => readFileSync(path.join(server.home, "ran"), "utf8").split("\n").slice(known, -1);
  return {
    ...desk,
    /** Whether the keyboard is where he types. */
    isAtHome: () => display.input("getactivewindow") === own.id,
    /**
     * Looks where the cursor is, which stays in the command bar until he goes back to the terminal, and whether his shells
     * are there.
     */
    async look() {
      await waitUntil(async () => (await ownPage.locator(".tab__status.is-connecting").count()) === 0);
      const isInBar = (await bar.and(ownPage.locator(":focus")).count()) > 0;
      own.point = await typist.wayTo(isInBar ? bar : terminalOf(ownPage));
    },
    /** Does all that, and waits for what comes of it. */
    async run(input: string[]) {
      signs.length = 0;
      await typist.do(input);
      await Promise.all(events);
      events = [];
      const lines = typist.lines.splice(0);
      const hasRun = () => lines.every((line) => readRan().includes(line));
      await waitUntil(hasRun, { timeoutMs: LATEST_RUN_MS, intervalMs: 20 }).catch(() => {});
      const ran = readRan();
      known += ran.length;
      const isCut = await isEnded(ownPage);
      return {
        half: ran.filter((line, index) => !lines.includes(line) || ran.indexOf(line) !== index),
        missing: lines.filter((line) => !ran.includes(line)),
        /** What the windows have said about that. */
        signs: [...signs, ...(isCut ? ["Connection lost"] : [])],
        isCut,
      };
    },
    /** Brings everything back to where it was. */
    async tidyUp(isLost: boolean) {
      clipboard.kill("SIGCONT");
      // The list of transfers, which an upload has opened, may cover the tabs.
      if (isLost) await typist.do(typist.clickInto(own));
      for (const tab of isLost ? tabs : []) {
        const page = tab.page();
        await tab.click();
        await tab.and(page.locator("[aria-selected=true]")).waitFor();
        const click = [...(await typist.wayTo(terminalOf(page))), "click", "1"];
        await typist.do([...READ_SIGN, ...click, ...typist.keys("ctrl+c")]);
        await waitUntil(async () => {
          if (await isEnded(page)) await typist.do([...typist.keys("Return"), ...typist.pause(1)]);
          return isReady(page);
        });
      }
      if (isLost) {
        await bar.fill("");
        await typist.do([...(await typist.wayTo(terminalOf(ownPage))), "click", "1"]);
      }
      if (await question.isVisible()) await typist.do(["sleep", "0.7", ...typist.keys("Escape")]);
      await question.waitFor({ state: "detached" });
    },
    /** For a failure: where the keyboard is, what the shells show, and why keys were not taken. */
    async describe() {
      const focus = await ownPage.evaluate(
        () => `focus ${document.hasFocus()} ${document.activeElement?.outerHTML.slice(0, 100)}`,
      );
      const shown = await Promise.all(pages.map((page) => rowsOf(page).innerText()));
      const ends = shown.map((text) => text.trim().split("\n").slice(-2).join(" / "));
      return [focus, ...ends, ...readReasons(application.home).slice(-5)].join("\n");
    },
  };
}

/** The application with two sessions in its first window, and one in a second window. */
async function openShells(t: TestContext, random: Random) {
  const server = await startSshServer(t);
  appendFileSync(path.join(server.home, ".bashrc"), BASHRC);
  // A shell that ends makes the last one, and would move the others in the list.
  for (const name of ["ran", "notes.txt", ".bash_history"]) writeFileSync(path.join(server.home, name), "");
  server.ownByUser(server.home);
  const { port } = random(3) === 0 ? await startDelayRelay(t, { port: server.port, delayMs: 150 }) : server;
  const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));

  const windowManager = random(2) === 0 ? "openbox" : "xfwm4";
  const display = await startDisplay(t, { windowManager, size: "2700x1000" });
  const application = await startApplication(t, { display, environment: { ZYRAVIK_DEBUG: "1" } });
  const ownPage = await application.mainPage();
  await connectInEnglish(ownPage, server.connection({ name: "shop", port, knownHosts }));
  for (const _tab of ["second", "third"]) {
    await ownPage.getByRole("button", { name: "New tab", exact: true }).click();
    await ownPage.getByRole("button", { name: "Connect shop" }).click();
    await waitUntil(() => isReady(ownPage));
  }
  const secondPage = await moveTabOut(application, ownPage.locator(".tab.is-active"));
  await waitUntil(() => isReady(secondPage));
  return { server, display, windowManager, application, ownPage, secondPage };
}

/** One with a window, and one that owns the clipboard with a blank in it. */
async function startOtherPrograms(t: TestContext, display: TestDisplay) {
  const env = { ...process.env, DISPLAY: display.name };
  const program = spawn("xmessage", ["-geometry", "300x200+2300+300", "Another program"], { env, stdio: "ignore" });
  t.after(() => end(program));
  const clipboard = spawn("xclip", ["-quiet", "-selection", "clipboard"], { env, stdio: ["pipe", "ignore", "pipe"] });
  t.after(() => end(clipboard));
  clipboard.stdin.end(" ");
  await once(clipboard.stderr, "data");
  return { message: await display.waitForWindow("--class", "xmessage"), clipboard };
}

/** Gathers what the windows say about keys that were not taken. */
async function watchSigns(pages: Page[]): Promise<string[]> {
  const signs: string[] = [];
  for (const page of pages) {
    await page.exposeFunction("noteSign", (text: string) => signs.push(text));
    await page.evaluate(() => {
      const note = () => {
        const text = document.querySelector(".dropped-keys")?.textContent;
        if (text) Reflect.get(window, "noteSign")(text);
      };
      new MutationObserver(note).observe(document.body, { childList: true, subtree: true });
    });
  }
  return signs;
}

/** Runs in a page: it takes ever longer to answer. */
async function keepBusy(): Promise<void> {
  for (let time = 0; time < 10; time += 1) {
    const end = performance.now() + 40 * time;
    while (performance.now() < end);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}

function readReasons(home: string): string[] {
  const logs = readdirSync(path.join(home, "tmp"), { recursive: true, encoding: "utf8" });
  return logs
    .filter((name) => name.endsWith(".log"))
    .flatMap((name) => readFileSync(path.join(home, "tmp", name), "utf8").split("\n"))
    .filter((line) => line.includes("went nowhere"));
}
