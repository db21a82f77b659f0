import { spawn } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { findBrowser } from "../desktop/browser/find-browser.ts";
import { profileIn, type RunningApplication } from "../tests/support/browser.ts";
import { connect, median } from "./workbench.ts";

const MOVES = 5;

/** How long a tab takes until it stands in a window of its own, as a multiple of what an empty window needs. */
export async function compareMoves(application: RunningApplication, page: Page): Promise<string> {
  const empty: number[] = [];
  const moved: number[] = [];
  for (let move = 0; move < MOVES; move += 1) {
    const sessionId = await connect(page);
    empty.push(
      await timeWindow(
        page,
        () => openEmptyWindow(application),
        (window) => window.close(),
      ),
    );
    moved.push(await timeWindow(page, () => page.evaluate(moveLastTab, sessionId), closeWithSession(sessionId)));
  }
  const ratio = (median(moved) / median(empty)).toFixed(2);
  return `${ratio} (${median(moved).toFixed(0)} to ${median(empty).toFixed(0)} ms)`;
}

/**
 * Closes a window of the application. It asks before it ends a session, and comes back when a driver closes it unasked.
 */
const closeWithSession = (id: string) => async (page: Page) => {
  const closed = page.waitForEvent("close");
  await page.evaluate(async (sessionId) => {
    await window.zyravik.ssh.disconnect(sessionId);
    window.zyravik.system.closeCurrentWindow();
  }, id);
  await closed;
};

/** The milliseconds until a new window shows its text. The window is closed again. */
async function timeWindow(page: Page, open: () => unknown, close: (window: Page) => Promise<void>): Promise<number> {
  const startedAt = performance.timeOrigin + performance.now();
  const opening = page.context().waitForEvent("page");
  void open();
  const window = await opening;
  const shown = await window.waitForFunction(
    () => {
      const terminal = document.querySelector(".terminal-pane__screen")?.shadowRoot;
      const text = terminal ? terminal.querySelector(".xterm-rows") : document.querySelector("p.empty");
      return text?.textContent?.trim() ? performance.timeOrigin + performance.now() : undefined;
    },
    undefined,
    { polling: "raf" },
  );
  const shownAt = (await shown.jsonValue()) ?? Number.NaN;
  await sleep(1000);
  await close(window);
  await sleep(1000); // the browser makes a process ready for the next one
  return shownAt - startedAt;
}

/** Opens an empty window in the same browser, as any program would. */
function openEmptyWindow(application: RunningApplication): void {
  const args = process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : [];
  spawn(
    findBrowser() as string,
    [...args, `--user-data-dir=${profileIn(application.home, false)}`, "--app=data:text/html,<p class=empty>Empty"],
    { stdio: "ignore", env: { ...process.env, DISPLAY: application.display.name } },
  );
}

function moveLastTab(sessionId: string): void {
  const sourceTabId = [...document.querySelectorAll<HTMLElement>('[role="tab"]')].at(-1)?.dataset.tabId ?? "";
  const tab = { kind: "session", sourceTabId, sessionId, connectionId: "", host: "", title: "bench" } as const;
  void window.zyravik.system.openNewWindow({ ...tab, x: 0, y: 0 });
}
