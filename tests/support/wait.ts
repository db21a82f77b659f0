import { setTimeout as sleep } from "node:timers/promises";

/** Completes as soon as the condition holds. Only the test runner's own time limit ends the wait. */
export async function waitUntil(condition: () => unknown): Promise<void> {
  while (!(await condition())) await sleep(5);
}
