/*
 * Tests when and how often the lists are saved, with a mocked clock and saves that finish only on
 * demand. Each list is told apart by the name of its single command, so the order of saves reads
 * as a row of names. The default delay of 500 milliseconds applies throughout.
 */
import assert from "node:assert/strict";
import test, { type TestContext } from "node:test";
import type { QuickCommand } from "../../bridge/records/quick-commands.ts";
import { createQuickCommandPersistence } from "./persistence.ts";

/** Lists told apart by one name; each save is done when the test says so. */
function openLists(t: TestContext) {
  // Only `setTimeout` is mocked. `setImmediate` stays real, and `settle` relies on it to let
  // pending promise callbacks run.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const saves: { name: string | undefined; done(): void; fail(): void }[] = [];
  const errors: unknown[] = [];
  const persistence = createQuickCommandPersistence({
    save: ([command]) =>
      new Promise<void>((done, fail) => saves.push({ name: command?.name, done, fail: () => fail("refused") })),
    onError: (error) => errors.push(error),
  });
  const settle = () => new Promise(setImmediate);
  return {
    persistence,
    errors,
    loaded: (name: string) => persistence.markLoaded(lists(name), []),
    change: (name: string) => persistence.schedule(lists(name), []),
    async pass(milliseconds: number) {
      t.mock.timers.tick(milliseconds);
      await settle();
    },
    async finish(outcome: "done" | "fail") {
      // Settles the newest save. Since saves never overlap, that is the one in flight.
      saves.at(-1)?.[outcome]();
      await settle();
    },
    saved: () => saves.map(({ name }) => name),
  };
}

const lists = (name: string): QuickCommand[] => [{ id: "1", name, command: "ls", parameters: [], createdAt: 1 }];

test("a burst of changes is saved once, when it is over, and not at all when it led back", async (t) => {
  const { loaded, change, pass, finish, saved } = openLists(t);
  // Nothing has been marked as loaded, so this change is dropped and the second that follows
  // brings no save.
  change("before loading");
  await pass(1000);
  loaded("a");
  for (const name of ["b", "c", "d"]) {
    change(name);
    await pass(400);
  }
  // Each change restarts the delay, so only 400 of the 500 milliseconds have passed since "d". The
  // next 100 complete it.
  assert.deepEqual(saved(), []);
  await pass(100);
  assert.deepEqual(saved(), ["d"]);
  await finish("done");
  change("e");
  // Back to "d", which is already stored, so the timer finds nothing to save.
  change("d");
  await pass(1000);
  assert.deepEqual(saved(), ["d"]);
});

test("saves never overlap, and the last one holds what is shown, even what was taken back meanwhile", async (t) => {
  const { loaded, change, pass, finish, saved } = openLists(t);
  loaded("a");
  change("b");
  await pass(500);
  change("c");
  await pass(500);
  change("a");
  await pass(500);
  // The timers for "c" and "a" have fired too, but their steps wait behind the save of "b". Once
  // it is done, the next step takes the latest list, "a", and "c" is skipped. "a" was loaded at
  // first, but the store now holds "b".
  assert.deepEqual(saved(), ["b"]);
  await finish("done");
  assert.deepEqual(saved(), ["b", "a"]);
});

test("a failed save is reported, and made good by the next change", async (t) => {
  const { loaded, change, pass, finish, saved, errors } = openLists(t);
  loaded("a");
  change("b");
  await pass(500);
  await finish("fail");
  assert.deepEqual(errors, ["refused"]);
  // The failed save left "a" as the stored list, so returning to it needs no save, while "b" has
  // to be sent again.
  change("a");
  await pass(5000);
  assert.deepEqual(saved(), ["b"]);
  change("b");
  await pass(500);
  assert.deepEqual(saved(), ["b", "b"]);
});

test("hiding the panel saves at once what was changed last, and nothing after that", async (t) => {
  const { persistence, loaded, change, pass, finish, saved } = openLists(t);
  loaded("a");
  change("b");
  const disposed = persistence.dispose();
  // Comes after `dispose` and is ignored, so "b" remains the list to save.
  change("c");
  await pass(0);
  assert.deepEqual(saved(), ["b"]);
  await finish("done");
  await disposed;
  await pass(1000);
  assert.deepEqual(saved(), ["b"]);
});
