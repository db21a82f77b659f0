/*
 * Plays a factory reset from the page's request through two later starts, on real files in a
 * temporary directory. The request first asks the page for consent and only then leaves a marker;
 * each start reads that marker and clears what it names. Process exit, restart and trash are
 * replaced, so the one test can go through all stages in a single process.
 */
import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { after, test } from "node:test";
import { openStoredData } from "../../tests/support/stored-data.ts";

const data = await openStoredData();
after(data.remove);
/**
 * Static imports are evaluated before any line of this module, whereas these two load only once
 * the stored data is open.
 */
const { applyPendingFactoryReset, registerFactoryResetHandler } = await import("./factory-reset.ts");
const { registerClosingHandlers } = await import("../windows/closing.ts");
const inDirectory = (name: string) => path.join(data.directory, name);
const MARKER = "factory-reset.pending";

let restarts = 0;
registerClosingHandlers();
registerFactoryResetHandler({ restartAtExit: () => restarts++ });

/** A start at which some files cannot be moved. */
async function start({ locked = [] as string[] } = {}) {
  let clearedPages = 0;
  const result = await applyPendingFactoryReset({
    async trashItem(file) {
      if (locked.includes(path.basename(file))) throw new Error("locked");
      rmSync(file, { recursive: true });
    },
    async clearPageStorage() {
      clearedPages++;
    },
  });
  return { result, clearedPages };
}

test("a reset waits for the user's consent, clears everything, and retries only what failed", async (t) => {
  // The request ends by quitting the application, with a forced exit as fallback, and a real exit
  // would end the test run.
  const exit = t.mock.method(process, "exit", () => undefined as never);
  let mayClose = false;
  let isMarkedEarly = false;
  const { zyravik } = data.openBridgedPage();
  zyravik.window.onCloseRequested(({ requestId }) => {
    // Remembers a marker seen at either question, so one check at the end covers both the refusal
    // and the consent.
    isMarkedEarly ||= existsSync(inDirectory(MARKER));
    void zyravik.window.respondToCloseRequest(requestId, mayClose);
  });

  assert.deepEqual(await start(), { result: undefined, clearedPages: 0 });
  await assert.rejects(zyravik.system.factoryReset(), /已取消退出/);
  assert.deepEqual([restarts, exit.mock.callCount(), existsSync(inDirectory(MARKER))], [0, 0, false]);

  mayClose = true;
  await zyravik.system.factoryReset();
  assert.deepEqual([restarts, isMarkedEarly], [1, false]);

  const { connectionStore, settingsStore } = data.stores;
  await connectionStore.emptyTrash();
  await settingsStore.clearSecrets();
  // Together with the two store calls above, this leaves a configuration file, a nested folder and
  // a kept damaged copy to clear.
  mkdirSync(inDirectory(".update-safety/1"), { recursive: true });
  data.writeJson("connections.damaged-2026-01-31T08-15-00.json", {});
  const first = await start({ locked: ["connections.json"] });
  assert.deepEqual(first.result?.failed, [{ name: "connections.json", error: "locked" }]);
  assert.deepEqual(readdirSync(data.directory).sort(), ["connections.json", MARKER]);

  // Writes settings.json again after the first start removed it. The marker now names only
  // connections.json, so the second start must leave these new settings alone and not clear the
  // page storage either.
  await settingsStore.clearSecrets(); // the user goes on with the application
  const second = await start();
  assert.deepEqual([second.result?.moved, second.clearedPages], [["connections.json"], 0]);
  assert.deepEqual(readdirSync(data.directory), ["settings.json"]);
});
