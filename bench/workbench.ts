/** What the comparisons share that measure through the application's window. */
import type { TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";

export const ends: (() => unknown)[] = [];
export const scope = { after: (end: () => unknown) => void ends.unshift(end) } as unknown as TestContext;
export const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
export const report = (name: string, figure: string, goal: string) =>
  console.log(name.padEnd(44), figure.padEnd(30), goal);

/** Opens a session in a new tab and returns its id. */
export async function connect(page: Page, connectionName = "bench"): Promise<string> {
  const connected = page.evaluate(
    () => new Promise<string>((resolve) => void window.zyravik.ssh.onConnected((sessionId) => resolve(sessionId))),
  );
  await page.getByRole("button", { name: "新建标签" }).click();
  await page.getByRole("button", { name: `连接 ${connectionName}` }).click();
  const sessionId = await connected;
  await page.locator(".xterm.focus:visible").waitFor();
  await page.mouse.move(0, 0);
  await sleep(1000);
  return sessionId;
}

/** From a key in the page to its echo in the page. */
export function echoTime(page: Page, session: string, keyCount = 100): Promise<number> {
  return page.evaluate(
    async ({ id, keyCount }) => {
      const times: number[] = [];
      for (let key = 0; key < keyCount; key += 1) {
        const startedAt = performance.now();
        await new Promise<void>((resolve) => {
          const stop = window.zyravik.ssh.onData((sessionId) => {
            if (sessionId !== id) return;
            stop();
            resolve();
          });
          window.zyravik.ssh.write(id, "a");
        });
        times.push(performance.now() - startedAt);
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
      return times.sort((a, b) => a - b)[keyCount >> 1] ?? 0;
    },
    { id: session, keyCount },
  );
}
