/*
 * Walks one packaged program through a whole session against an SSH server on the same machine:
 * language, connection, upload, edit, download, a tab moved to its own window, backup and quit.
 * The steps build on each other, so their order matters: the shell variable, the edited file and
 * the settings made early are checked again later. File dialogs are answered by a fake picker,
 * whose chosen path has to be set before the button that asks for it is pressed.
 */
import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { fakeFilePicker } from "./support/file-picker.ts";
import { moveTabOut, tabOf } from "./support/move-tab.ts";
import { packageProgram, pressToClose, startPackagedProgram } from "./support/packaged-program.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

const hashOf = (file: string) => createHash("sha256").update(readFileSync(file)).digest("hex");
const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

test("a day's work with the packaged program, from the first connection to the quit", {
  timeout: 900_000,
}, async (t) => {
  const server = await startSshServer(t);
  const { installDir } = await packageProgram(t);
  const picker = fakeFilePicker(t);
  const application = await startPackagedProgram(t, installDir, { environment: picker.environment });
  // Reassigned once the tab has moved; the helpers below read it at each call and so follow to the
  // new window.
  let page = await application.mainPage();
  const listed = (name: string) => page.locator(`[role=grid] [data-path="${server.home}/${name}"]`);
  const openSettings = async (tab: string) => {
    await page.keyboard.press("Control+,");
    await page.locator(`#settings-tab-${tab}`).click();
  };

  // The language, as the README tells it.
  await page.getByText("新建连接").first().waitFor();
  await openSettings("general");
  await page.getByLabel("语言").click();
  await page.getByRole("option", { name: "English" }).click();
  await button(page, "Save").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });

  // A connection, with the question about an unknown server.
  await page.keyboard.press("Control+n");
  const { host, port, username } = server.connection();
  const form = { Name: "shop", Host: host, Port: `${port}`, Username: username, Password: server.password };
  for (const [label, value] of Object.entries(form)) {
    // The anchor at the start keeps "Name" from matching "Username", while the end still allows
    // marks such as an asterisk after the label.
    await page
      .getByRole("dialog")
      .getByLabel(new RegExp(`^${label}\\W*$`))
      .fill(value);
  }
  await button(page, "Save & Connect").click();
  await button(page, "Accept and Save").click();
  await page.locator(".xterm-rows:visible").getByText("tester$").waitFor();
  // The shell works out 56211, a number that is never typed, so seeing it later proves that this
  // very shell is still running.
  await page.keyboard.type("secret=$((123 * 457))\n");

  // Live figures: the server is this machine.
  const memoryKb = Number(/MemTotal:\s+(\d+)/.exec(readFileSync("/proc/meminfo", "utf8"))?.[1]);
  // The kernel gives kilobytes: 8388608 of them become "/8.00G".
  await page
    .getByText(`/${(memoryKb / 1024 ** 2).toFixed(2)}G`)
    .first()
    .waitFor();

  // A folder goes up, and one of its files is edited.
  const site = picker.choose("site");
  mkdirSync(path.join(site, "assets"), { recursive: true });
  writeFileSync(path.join(site, "app.conf"), "port=80\n");
  writeFileSync(path.join(site, "assets", "图.bin"), randomBytes(5 * 1024 * 1024));
  // The home directory must be listed first, as the upload goes to the directory on display.
  await listed(".ssh").waitFor();
  await button(page, "Upload folder to current directory").click();
  await listed("site").dblclick();
  await listed("site/app.conf").dblclick();
  await page.locator(".cm-focused").waitFor();
  await page.keyboard.type("# edited\n");
  await page.keyboard.press("Control+s");
  // The cursor starts at the top, so the new line comes before the old one. The server's home is
  // on this disk and can be read directly.
  await waitUntil(() => readFileSync(`${server.home}/site/app.conf`, "utf8") === "# edited\nport=80\n");
  // Waits until the tab no longer shows its mark, so that it is closed only after the editor knows
  // of the save.
  await page.getByRole("tab", { name: "app.conf" }).getByText("●").waitFor({ state: "detached" });
  await page.keyboard.press("Control+w");

  // It comes down again.
  const downloads = picker.choose("downloads");
  await openSettings("sftp");
  await page.getByLabel("Ask where to save downloads").check();
  await button(page, "Save").click();
  await button(page, "Go to parent directory").click();
  await listed("site").click();
  await button(page, "Download selected files or folders").click();
  await button(page, "Completed (4)").waitFor();
  assert.equal(hashOf(`${downloads}/site/assets/图.bin`), hashOf(`${site}/assets/图.bin`));
  // Compared with the server's copy, since the local one still lacks the edit.
  assert.equal(hashOf(`${downloads}/site/app.conf`), hashOf(`${server.home}/site/app.conf`));
  await button(page, "Close transfer panel").click();

  // The same shell in a window of its own.
  page = await moveTabOut(application, tabOf(page, "shop"));
  await page.locator(".xterm:visible").click();
  await page.keyboard.type("echo $secret\n");
  await page.locator(".xterm-rows:visible").getByText("56211").waitFor();

  const backup = picker.choose("backup.json");
  await openSettings("backup");
  await button(page, "Export Backup").click();
  await page.getByPlaceholder("Credential password").fill("correct horse");
  await page.getByPlaceholder("Confirm password").fill("correct horse");
  await page.keyboard.press("Enter");
  await waitUntil(() => existsSync(backup));
  const exported = readFileSync(backup, "utf8");
  // Only the connection's name is compared; other fields in the backup are ignored.
  assert.partialDeepStrictEqual(JSON.parse(exported), { connections: [{ name: "shop" }] });
  assert.ok(!exported.includes(server.password));
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).first().click();

  await button(page, /menu/i).first().click();
  await page.getByRole("menuitem", { name: "Quit" }).click();
  await page.getByText("You have 1 SSH session").waitFor();
  await pressToClose(page, "Quit");
  // The settings are read after the process has ended, when nothing more is written.
  assert.equal(await application.exitCode, 0);
  const settings = JSON.parse(readFileSync(path.join(installDir, "data", "settings.json"), "utf8"));
  // Stringified again, so spacing in the file doesn't matter, but the language must still come
  // before the download option.
  assert.match(JSON.stringify(settings), /"language":"en-US".*"askDownloadLocation":true/);
});
