import { setTimeout as sleep } from "node:timers/promises";

/** Far longer than anything takes, also on a busy machine. */
export const LONGEST_WAIT_MS = 90_000;

/** Completes as soon as the condition holds, and fails with its text when that never happens. */
export async function waitUntil(
  condition: () => unknown,
  { timeoutMs = LONGEST_WAIT_MS, intervalMs = 5 } = {},
): Promise<void> {
  const startedAt = performance.now();
  while (!(await condition())) {
    if (performance.now() - startedAt > timeoutMs) throw new Error(`This never came true: ${condition}`);
    await sleep(intervalMs);
  }
}
