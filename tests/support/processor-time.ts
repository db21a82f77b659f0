import assert from "node:assert/strict";
import type { Page } from "playwright-core";

/** Minutes are used where the time grows with the square of a text's length. How busy the machine is does not count. */
const MAX_SECONDS = 3;

/** Fails if something takes long for a text that a server has made to keep its reader busy. */
export function assertSoonDone(run: () => unknown): void {
  const before = process.cpuUsage();
  run();
  const { user, system } = process.cpuUsage(before);
  const seconds = (user + system) / 1e6;
  assert.ok(seconds < MAX_SECONDS, `${seconds} s of processor time`);
}

/** Gives the processor time that a page's main thread has taken so far. */
export async function measurePage(page: Page): Promise<() => Promise<number>> {
  const session = await page.context().newCDPSession(page);
  await session.send("Performance.enable", { timeDomain: "threadTicks" });
  return async () => {
    const { metrics } = await session.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN;
  };
}
