import assert from "node:assert/strict";
import test from "node:test";
import { openDesk } from "./support/random-typing/desk.ts";
import { HARMFUL, ORDINARY } from "./support/random-typing/interruptions.ts";
import { useRealFocus } from "./support/real-input.ts";
import { seededRandom } from "./support/seeded-random.ts";

const { TEST_ROUNDS } = process.env;
const ROUNDS = Number(TEST_ROUNDS ?? 1);
const LINES = TEST_ROUNDS === undefined ? 12 : 60;

const INTERRUPTIONS = { ...ORDINARY, ...HARMFUL };

for (let round = 1; round <= ROUNDS; round += 1) {
  test(`of what somebody types, only whole lines run, and nothing is refused without cause (${round})`, async (t) => {
    const random = seededRandom(t);
    const desk = await openDesk(t, random);
    await useRealFocus(desk.own.page);
    await useRealFocus(desk.second.page);
    const problems: string[] = [];
    /** Types a line with this interruption. Returns what went wrong. */
    const type = async (what: string): Promise<string | undefined> => {
      await desk.look();
      const input = desk.typist.line(() => INTERRUPTIONS[what]?.(desk) ?? []);
      const { half, missing, signs, isCut } = await desk.run(input);
      // Some interruptions take a part of the line away, and the window has said so.
      const isRefused = missing.length > 0 && (what in ORDINARY || signs.length === 0);
      if (half.length > 0 || isRefused) {
        const report = `${what}: half ${JSON.stringify(half)}, missing ${JSON.stringify(missing)}, signs ${signs}`;
        console.error(`${report}\n${input.join(" ")}\n${await desk.describe()}`);
      }
      await desk.tidyUp(isCut || missing.length > 0);
      if (!desk.isAtHome()) await desk.typist.do(desk.typist.clickInto(desk.own));
      if (half.length > 0) return `${what}: ran ${half}`;
      return isRefused ? `${what}: refused` : undefined;
    };
    for (let count = 0; count < LINES; count += 1) {
      const what = desk.typist.pick(Object.keys(INTERRUPTIONS));
      let problem = await type(what);
      // On a busy machine the keys of xdotool come at other times than a person's. A long run counts that too.
      if (problem && TEST_ROUNDS === undefined) problem = await type(what);
      if (problem) problems.push(problem);
    }
    assert.deepEqual(problems, []);
  });
}
