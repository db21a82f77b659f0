import { createHash, randomUUID } from "node:crypto";
import type { TestContext } from "node:test";

/** Gives whole numbers below a limit. The test prints its seed; `TEST_SEED` repeats the same numbers. */
export function seededRandom(t: TestContext): (limit: number) => number {
  const seed = process.env.TEST_SEED ?? randomUUID().slice(0, 8);
  t.diagnostic(`TEST_SEED=${seed}`);
  let count = 0;
  return (limit) => createHash("sha256").update(`${seed}:${count++}`).digest().readUInt32BE() % limit;
}
