/*
 * Types lines at a desk, each with an interruption drawn at random, and compares what ran with
 * what was typed. Half a line that ran is a problem in any case, a missing line only without a
 * good reason. After each line the desk is tidied, so that the next one does not inherit its
 * leftovers.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { openDesk } from "./support/random-typing/desk.ts";
import { HARMFUL, ORDINARY } from "./support/random-typing/interruptions.ts";
import { useRealFocus } from "./support/real-input.ts";
import { seededRandom } from "./support/seeded-random.ts";

const { TEST_ROUNDS } = process.env;
const ROUNDS = Number(TEST_ROUNDS ?? 1);
/**
 * Setting TEST_ROUNDS, even to 1, also lengthens a round from 12 lines to 60.
 */
const LINES = TEST_ROUNDS === undefined ? 12 : 60;

const INTERRUPTIONS = { ...ORDINARY, ...HARMFUL };

for (let round = 1; round <= ROUNDS; round += 1) {
  test(`of what somebody types, only whole lines run, and nothing is refused without cause (${round})`, async (t) => {
    const random = seededRandom(t);
    const desk = await openDesk(t, random);
    await useRealFocus(desk.own.page);
    await useRealFocus(desk.second.page);
    const problems: string[] = [];
    /** Types a line with this interruption. Tells whether something was refused though nothing had gone wrong. */
    const type = async (what: string) => {
      await desk.look();
      const input = desk.typist.line(() => INTERRUPTIONS[what]?.(desk) ?? []);
      const { half, missing, signs, isCut } = await desk.run(input);
      // A harmful interruption excuses a missing line if it left a sign. An ordinary one never
      // does.
      const isRefused = missing.length > 0 && (what in ORDINARY || signs.length === 0);
      if (half.length > 0 || isRefused) {
        const report = `${what}: half ${JSON.stringify(half)}, missing ${JSON.stringify(missing)}, signs ${signs}`;
        console.error(`${report}\n${input.join(" ")}\n${await desk.describe()}`);
      }
      if (half.length > 0) problems.push(`${what}: ran ${half}`);
      await desk.tidyUp(isCut || missing.length > 0);
      if (!desk.isAtHome()) await desk.typist.do(desk.typist.clickInto(desk.own));
      return isRefused;
    };
    for (let count = 0; count < LINES; count += 1) {
      const what = desk.typist.pick(Object.keys(INTERRUPTIONS));
      // On a busy machine the keys of xdotool come at other times than a person's. A long run counts that too.
      const isRefused = (await type(what)) && (TEST_ROUNDS !== undefined || (await type(what)));
      // Without TEST_ROUNDS this means refused twice in a row. Half lines have already been noted
      // by type, and no second try forgives them.
      if (isRefused) problems.push(`${what}: refused`);
    }
    assert.deepEqual(problems, []);
  });
}
