/*
 * Drives the settings dialog in a real page with a simulated core behind it. The tests cover the
 * three ways a draft can go: shown at once and then discarded, built up from keys that are
 * recorded, and saved with a gap filled in. Each one ends by checking what the core was or was not
 * asked to store.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { waitForNotice } from "../../tests/support/notices.ts";
import { openTabs } from "../../tests/support/open-tabs.ts";

test("terminals show the draft at once, and come back with all their lines when it is discarded", async (t) => {
  const { page, core } = await openTabs(t, { one: "connected" });
  const rows = page.locator(".xterm-rows");
  await rows.waitFor();
  // Makes 202 lines, far more than the scrollback of 5 that the draft asks for later, so a
  // terminal that really cut its buffer during the preview would lose "first line".
  core.emit("ssh:data", "one", `first line\r\n${"more\r\n".repeat(200)}last line`);
  await rows.getByText("last line").waitFor();
  const fontSize = () => rows.evaluate((element) => getComputedStyle(element).fontSize);

  await page.keyboard.press("Control+,");
  await page.getByRole("tab", { name: "Terminal", exact: true }).click();
  const size = page.getByLabel("Font size");
  // The rows build on each other. 100 is cut to the maximum of 72; 0x10 is not a decimal number,
  // so the 72 before it stays; 12.7 loses its fraction and becomes 12. Each text is marked invalid
  // while it is typed and corrected on blur.
  for (const [typed, left] of [
    ["100", "72"],
    ["0x10", "72"],
    ["12.7", "12"],
  ] as const) {
    await size.fill(typed);
    assert.equal(await size.getAttribute("aria-invalid"), "true");
    await size.blur();
    assert.equal(await size.inputValue(), left);
  }
  // The size is back at the 12 it started from, so the draft equals its baseline and there is
  // nothing to save.
  assert.equal(await page.getByRole("button", { name: "Save" }).count(), 0);
  await size.fill("20");
  assert.equal(await fontSize(), "20px");
  await page.getByLabel("Line height").press("ArrowUp");
  assert.equal(await page.getByLabel("Line height").inputValue(), "1.4");
  await page.getByLabel("Scrollback lines").fill("5");

  await page.getByRole("tab", { name: "General" }).click();
  await page.getByLabel("Language").click();
  await page.getByRole("option", { name: "Chinese" }).click();
  await page.getByRole("dialog", { name: "设置" }).waitFor();
  await page.mouse.click(5, 400);
  // Found by its class and not its text, because the previewed language has already turned the
  // question Chinese.
  await page.locator("[data-modal-layer=confirm] .ui-button--danger").click();
  await page.getByRole("tablist", { name: "Terminal tabs" }).waitFor();
  assert.equal(await fontSize(), "12px");
  await page.keyboard.press("Control+f");
  // Finding the first line proves that the short scrollback of the draft did not cost the terminal
  // any output.
  await page.locator(".find-bar input").fill("first line");
  await page.locator(".find-bar input").press("Enter");
  await page.locator(".find-bar").getByText("Matched", { exact: true }).waitFor();
  assert.deepEqual(core.callsOf("store:save-settings"), []);
});

test("a shortcut is recorded before anything else hears the key, and checked against those in force", async (t) => {
  const { page, core } = await openTabs(t, { one: "connected" });
  const record = (action: string) =>
    page.getByRole("row", { name: action }).getByRole("button", { name: "Record" }).click();
  await page.keyboard.press("Control+,");
  await page.getByRole("tab", { name: "Shortcuts" }).click();

  await record("Find");
  // A key event that belongs to text composition must not be taken as the shortcut. Recording has
  // to be still on afterwards, or the next key would not bring its notice.
  await page.evaluate(() => window.dispatchEvent(new KeyboardEvent("keydown", { key: "F5", isComposing: true })));
  await page.keyboard.press("Shift+K");
  await waitForNotice(page, "A shortcut needs Ctrl");
  await page.keyboard.press("Control+w");
  await waitForNotice(page, 'already used by "Close tab"');
  await record("Find");
  // Escape has to end the recording without closing the dialog, as the following steps still use
  // it.
  await page.keyboard.press("Escape");

  // Moving "Close tab" to Ctrl+Q frees Ctrl+W within the draft, so "Find" may now take it.
  // Clearing "Close tab" would bring Ctrl+W back to it, and that is refused because "Find" holds
  // it.
  await record("Close tab");
  await page.keyboard.press("Control+q");
  await record("Find");
  await page.keyboard.press("Control+w");
  await page.getByRole("row", { name: "Close tab" }).getByRole("button", { name: "Clear" }).click();
  await waitForNotice(page, 'already used by "Find"');
  await record("Close tab");
  await page.keyboard.press("Control+q");
  // The first press is recorded. The second meets no recording and acts as the shortcut already,
  // before anything is saved, which leads to the question about unsaved changes.
  await page.keyboard.press("Control+q");
  await page.getByRole("button", { name: "Save and close" }).click();
  await page.locator(".settings-dialog").waitFor({ state: "detached" });
  // Only the two changed actions are stored, not the full set of shortcuts.
  assert.deepEqual(core.settings.keyboardShortcuts, { shortcutCloseTab: "Ctrl+Q", shortcutFind: "Ctrl+W" });
});

test("a proxy that is on always has an address", async (t) => {
  const { page, core } = await openTabs(t, { one: "connected" });
  await page.keyboard.press("Control+,");
  await page.getByRole("tab", { name: "Proxy" }).click();
  await page.getByLabel("Enable proxy").click();
  await page.getByLabel("Host", { exact: true }).fill("");
  await page.getByRole("button", { name: "Save", exact: true }).click();
  // The dialog closes only after a successful save, so waiting for it makes the settings ready to
  // be read.
  await page.locator(".settings-dialog").waitFor({ state: "detached" });
  assert.deepEqual([core.settings.proxy.enabled, core.settings.proxy.host], [true, "127.0.0.1"]);
});
