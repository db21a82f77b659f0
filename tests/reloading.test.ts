/*
 * Builds up a working day in one window: a shell with history, an upload, an unsaved text, a
 * full-screen program and an ended session. It then reloads the page through an import, crashes it
 * and kills the browser, and runs the same check after each. At the end the text is saved and the
 * upload completed, and both are compared byte for byte or as text with what was put in. The test
 * reads the server's files directly, under the same paths.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { crashPage, createHome, startApplication } from "./support/browser.ts";
import { connectInEnglish } from "./support/connected-window.ts";
import { dropFiles } from "./support/drop-files.ts";
import { fakeFilePicker } from "./support/file-picker.ts";
import { tabsOf } from "./support/move-tab.ts";
import { writeTree } from "./support/remote-tree.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

/**
 * This is 384 times the limit of 64 KiB set below, so the upload is still under way when the
 * reload and the crashes come.
 */
const UPLOAD_BYTES = 24 * 1024 * 1024;

/** Long enough that its copies are sent less often. */
const CONF = `port=80\n${"# unused\n".repeat(250_000)}`;

const shows = (page: Page, text: RegExp) => page.locator(".xterm-rows:visible").getByText(text).first().waitFor();
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();
const editor = (page: Page) => page.getByRole("textbox", { name: "app.conf" });

async function type(page: Page, text: string): Promise<void> {
  await page.locator(".xterm:visible").click();
  await page.keyboard.type(text);
}

test("a reload and a crash in the middle of a day's work lose nothing and put nothing in another state", async (t) => {
  const server = await startSshServer(t);
  const remote = writeTree(server, "shop", { "app.conf": CONF, "notes.txt": "first line\n" });
  const picker = fakeFilePicker(t);
  const application = await startApplication(t, { environment: picker.environment });
  let page = await application.mainPage();
  const listed = (name: string) => page.locator(`[role=grid] [data-path="${remote}/${name}"]`);
  await connectInEnglish(page, server.connection({ name: "shop" }));

  // A shell that has printed something, with the file manager beside it, an upload and a text that is not saved.
  await type(page, `cd ${remote}; echo $((123 * 457)); i=7\n`);
  await shows(page, /56211/);
  await listed("app.conf").waitFor();
  const archive = { path: path.join(createHome(t), "dump.bin"), bytes: randomBytes(UPLOAD_BYTES) };
  writeFileSync(archive.path, archive.bytes);
  await page.evaluate(() => window.zyravik.sftp.setRateLimit(64 * 1024));
  await dropFiles(listed("app.conf"), [archive.path]);
  await page.locator(".transfer-row", { hasText: "Uploading" }).waitFor();
  await press(page, "Close transfer panel");
  await listed("app.conf").dblclick();
  await page.locator(".cm-focused").waitFor();
  await page.keyboard.type("# unsaved 天 ");

  // A full-screen program.
  await press(page, "New tab");
  await press(page, "Connect shop");
  await shows(page, /^tester\$/);
  await type(page, `busybox vi ${remote}/notes.txt\n`);
  await shows(page, /first line/);
  // The i enters insert mode, and the program is left in it, so that the check can go on typing
  // text.
  await page.keyboard.type("isecond ");

  // A session that has ended.
  await press(page, "New tab");
  await press(page, "Connect shop");
  await shows(page, /^tester\$/);
  await type(page, "exit\n");
  await shows(page, /Enter/);
  await tabsOf(page).nth(2).click();

  // Expects the full-screen program in front and leaves it there, so that it can run again after
  // the next interruption. Tabs 1, 2 and 3 are the first shell, the full-screen program and the
  // ended session.
  const checkDay = async () => {
    await shows(page, /second first line/);
    assert.equal(await tabsOf(page).count(), 4);
    // Typed without a click: focus, insert mode and cursor must be as before for the x to land in
    // front of first. Backspace then restores the text for the next check.
    await page.keyboard.type("x");
    await shows(page, /second xfirst line/);
    await page.keyboard.press("Backspace");
    await tabsOf(page).nth(1).click();
    await editor(page).getByText("# unsaved 天").waitFor();
    await shows(page, /56211/);
    await type(page, "echo i=$i\n");
    // The echoed command stands behind a prompt, so the anchored pattern matches the output.
    await shows(page, /^i=7/);
    await tabsOf(page).nth(3).click();
    await shows(page, /Enter/);
    await tabsOf(page).nth(2).click();
  };

  const backup = picker.choose("backup.json");
  writeFileSync(
    backup,
    JSON.stringify({ version: 2, connections: [server.connection({ name: "imported", host: "imported.test" })] }),
  );
  await page.keyboard.press("Control+,");
  await page.locator("#settings-tab-backup").click();
  await press(page, "Choose Backup File");
  // Listening starts before the click, since the import loads the page anew and the event could
  // otherwise be missed.
  const reloaded = page.waitForEvent("load");
  await page.getByRole("button", { name: /^Import \(/ }).click();
  await reloaded;
  await checkDay();

  await crashPage(page);
  page = await application.mainPage();
  await checkDay();
  // The promise is wrapped in an object, because evaluateHandle would wait for a bare one, and the
  // key is pressed only after this call.
  const arrival = await page.evaluateHandle(() => ({
    key: new Promise((resolve) => addEventListener("keydown", resolve, { once: true })),
  }));
  // This key comes through the display and not from Playwright, so it shows that the new page has
  // the real keyboard. Shift alone changes no text.
  application.display.input("key", "Shift_L");
  await arrival.evaluate(({ key }) => key.then(() => {}));

  await application.killBrowser();
  page = await application.mainPage();
  await checkDay();

  await tabsOf(page).nth(1).click();
  await editor(page).press("Control+s");
  await waitUntil(() => readFileSync(`${remote}/app.conf`, "utf8") === `# unsaved 天 ${CONF}`);
  await page.locator(".transfer-panel__trigger").click();
  await page.locator(".transfer-row", { hasText: "Uploading" }).waitFor();
  // The wait begins together with the click, so that a notice shown briefly is not missed.
  await Promise.all([page.getByText("Uploaded dump.bin →").waitFor(), press(page, "Remove limit")]);
  await page.locator(".transfer-row", { hasText: "Upload complete" }).waitFor();
  assert.ok(readFileSync(`${remote}/dump.bin`).equals(archive.bytes));
});
