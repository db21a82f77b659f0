/*
 * Holds a first switch open in its save and checks that a second one is refused meanwhile without
 * showing its theme again.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import { changeTheme } from "./change-theme.ts";

test("one switch of the theme runs at a time", async () => {
  const saving = Promise.withResolvers<void>();
  const shown: string[] = [];
  const dependencies = {
    getState: () => ({ theme: "light" as const, settings: DEFAULT_SETTINGS }),
    setTheme: (theme: string) => void shown.push(theme),
    setSettings: () => {},
    saveSettings: () => saving.promise,
    notifyError: assert.fail,
  };
  const first = changeTheme("dark", dependencies);
  // The first call has run up to its save before returning its promise, so the switch already
  // counts as pending here.
  assert.equal(await changeTheme("dark", dependencies), false);
  saving.resolve();
  assert.equal(await first, true);
  assert.deepEqual(shown, ["dark"]);
  assert.equal(await changeTheme("light", dependencies), true, "nothing to do");
});
