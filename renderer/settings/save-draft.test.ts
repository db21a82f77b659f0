/*
 * Checks saving from the settings dialog against storage that a second window, otherPage, writes
 * to as well. openDialog loads the app store from storage and opens a draft, which fixes the
 * baseline; changeElsewhere then alters the stored record behind its back. What was stored is read
 * from the settings file or through the other page, so that it does not rest on what the draft
 * claims. The draft and the app store are checked where a save or a close must change them or
 * leave them alone.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { lastNotice, otherPage, storedData } from "../../tests/support/page-with-stores.ts";
import { scheme } from "../../tests/support/records.ts";
import type { Confirm } from "../kit/question/confirm.ts";

/**
 * Loaded after the static imports above have run, the support page among them.
 */
const { useAppStore } = await import("../state/app-store.ts");
const { t: text } = await import("../texts/index.ts");
const { saveScheme } = await import("./color-schemes/scheme-list.ts");
const { getDraft, isDirty, openDraft, updateProxy, updateTerminal, useDraftStore } = await import("./draft-store.ts");
const { restoreDefaultSettings, saveDraft } = await import("./save-draft.ts");

async function openDialog(t: TestContext) {
  const { store } = window.zyravik;
  useAppStore.setState({ settings: await store.getSettings(), colorSchemes: await store.getColorSchemes() });
  const close = openDraft();
  // Also handed to the test, which may call it earlier, so it must tolerate a second call.
  t.after(close);
  return close;
}

async function changeElsewhere(edit: (settings: AppSettings) => unknown) {
  const settings = await otherPage.store.getSettings();
  edit(settings);
  await otherPage.store.saveSettings(settings);
}

test("a save stores the draft's own changes, and undoes none of another window", async (t) => {
  await openDialog(t);
  updateTerminal({ fontSize: 20 });
  await changeElsewhere(({ terminal }) => Object.assign(terminal, { cursorBlink: false }));
  await window.zyravik.store.getSettings(); // as when the window gets the focus
  assert.ok(await saveDraft());
  const { fontSize, cursorBlink } = storedData.readJson("settings.json").terminal;
  // The last false shows that the save made the stored record the new baseline.
  assert.deepEqual([fontSize, cursorBlink, isDirty(useDraftStore.getState())], [20, false, false]);
});

test("the defaults keep what others write: window, bookmarks, rate limit and the program's place", async (t) => {
  await openDialog(t);
  await restoreDefaultSettings((async () => true) as Confirm);
  // Written after the defaults became the draft, so the values can survive only if the save itself
  // merges them.
  await changeElsewhere((settings) => {
    Object.assign(settings.sftp, { bookmarks: { web: ["/srv"] }, transferRateLimit: 1024 });
    Object.assign(settings, { lastExePath: "/opt/zyravik", window: { ...settings.window, width: 999 } });
  });
  await saveDraft();
  const { terminal, sftp, window, lastExePath } = await otherPage.store.getSettings();
  assert.deepEqual(
    [terminal.fontSize, sftp.bookmarks, sftp.transferRateLimit, window.width, lastExePath],
    [12, { web: ["/srv"] }, 1024, 999, "/opt/zyravik"],
  );
});

test("the proxy password is sealed whatever it looks like, kept while untouched, and can be removed", async (t) => {
  const stored = () => storedData.readJson("settings.json").proxy.password;
  await openDialog(t);
  updateProxy({ password: "ab:cd:ef" });
  await saveDraft();
  // A second save with the password untouched must not seal it again, or one decrypt would no
  // longer give the typed text.
  updateProxy({ port: 9050 });
  await saveDraft();
  assert.equal(storedData.stores.getCredentialVault().decrypt(stored()), "ab:cd:ef");
  updateProxy({ password: undefined });
  await saveDraft();
  assert.equal(stored(), undefined);
});

test("a refused record leaves the draft as it is", async (t) => {
  t.mock.method(console, "warn", () => {});
  await openDialog(t);
  updateProxy({ host: "h".repeat(254) });
  assert.equal(await saveDraft(), false);
  assert.equal(lastNotice(), `${text("settingsExt.saveFailed")}: ${text("settingsExt.saveFailedDetail")}`);
  assert.equal(getDraft().proxy.host.length, 254);
});

test("a scheme is stored at once, beside another window's, and chosen only until the dialog is left", async (t) => {
  const close = await openDialog(t);
  await otherPage.store.saveColorSchemes([
    ...(await otherPage.store.getColorSchemes()),
    scheme("nord", { id: "theirs" }),
  ]);
  await window.zyravik.store.getColorSchemes();
  // No saveDraft follows: the scheme is stored by this call alone.
  await saveScheme(scheme("nord", { id: "mine" }));
  assert.equal(useAppStore.getState().colorScheme?.id, "mine");
  close();
  assert.equal(useAppStore.getState().colorScheme?.id, "default-light");
  // Skips the eight schemes that come first in the list.
  assert.deepEqual(
    (await otherPage.store.getColorSchemes()).slice(8).map(({ id }) => id),
    ["theirs", "mine"],
  );
});
