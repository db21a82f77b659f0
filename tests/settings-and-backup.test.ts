import assert from "node:assert/strict";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { connect } from "node:net";
import path from "node:path";
import test from "node:test";
import type { Page } from "playwright-core";
import { startApplication } from "./support/browser.ts";
import { fakeFilePicker } from "./support/file-picker.ts";
import { startSocksProxy } from "./support/socks-proxy.ts";
import { freePort, startSshServer } from "./support/ssh-server.ts";

import { waitUntil } from "./support/wait.ts";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });

async function openSettings(page: Page, tab: string): Promise<void> {
  await page.keyboard.press("Control+,");
  await page.locator(`#settings-tab-${tab}`).click();
}

async function connectToShop(page: Page): Promise<void> {
  await page.locator(".tab-bar").getByRole("button", { name: "New Tab" }).click();
  await button(page, /^Connect.* shop$/).click();
  await page.locator(".xterm-rows:visible").getByText("tester$").waitFor();
}

test("saved settings reach the next connect, and a backup takes them and the password to another computer", async (t) => {
  const server = await startSshServer(t, { config: ["LogLevel DEBUG1"] });
  const proxy = await startSocksProxy(t, { username: "me", password: "proxy-secret" });
  const { environment, choose } = fakeFilePicker(t);
  const first = await startApplication(t, { environment });
  const page = await first.mainPage();
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), server.connection({ name: "shop" }));

  await openSettings(page, "general");
  await page.getByLabel("语言").click();
  await page.getByRole("option", { name: "English" }).click();
  await page.getByRole("tab", { name: "SSH" }).click();
  await page.getByLabel("Cipher").pressSequentially("aes192-ctr, aes256-ctr");
  await page.getByRole("tab", { name: "Proxy" }).click();
  await page.getByLabel("Enable proxy").check();
  const login = { Port: String(proxy.port), "Username (optional)": "me", "Password (optional)": "proxy-secret" };
  for (const [label, value] of Object.entries(login)) await page.getByLabel(label, { exact: true }).fill(value);
  await button(page, "Save").click();
  await connectToShop(page);
  assert.deepEqual(proxy.targets, [`${server.host}:${server.port}`]);
  assert.match(server.log(), /client->server cipher: aes192-ctr/);
  assert.doesNotMatch(readFileSync(path.join(first.home, "data", "settings.json"), "utf8"), /proxy-secret/);

  const localPort = await freePort();
  await button(page, /menu/i).first().click();
  await page.getByRole("menuitem", { name: "Tools" }).click();
  await page.getByRole("menuitem", { name: "Tunnel" }).click();
  await button(page, "+ New Tunnel").click();
  await page.getByLabel("Local Port").fill(String(localPort));
  await page.getByLabel("Remote Port").fill(String(server.port));
  await page.keyboard.press("Enter");
  await page.getByText("Running", { exact: true }).waitFor();
  await page.locator("button:focus", { hasText: "+ New Tunnel" }).waitFor();
  const socket = connect(localPort, "127.0.0.1");
  assert.match(String(await once(socket, "data")), /^SSH-2.0-OpenSSH/);
  socket.destroy();
  await page.keyboard.press("Escape");

  // The proxy's password stays on this computer.
  await openSettings(page, "proxy");
  assert.equal(await page.getByPlaceholder("Saved").inputValue(), "");
  await page.getByLabel("Enable proxy").uncheck();
  await page.getByRole("tab", { name: "Backup" }).click();
  await button(page, "Save and switch").click();
  const file = choose("backup.json");
  await button(page, "Export Backup").click();
  // The first backup sets the password, and a slip of the finger must not lock it.
  await page.getByPlaceholder("Credential password").fill("correct horse");
  await page.keyboard.press("Tab");
  await page.keyboard.type("corect horse");
  await page.keyboard.press("Enter");
  await page.getByText("The new passwords do not match").waitFor();
  await page.getByPlaceholder("Confirm password").fill("correct horse");
  await page.keyboard.press("Enter");
  await waitUntil(() => existsSync(file));
  const text = readFileSync(file, "utf8");
  assert.equal(text, JSON.stringify(JSON.parse(text), null, 2));
  assert.ok(!text.includes(server.password));

  const second = await (await startApplication(t, { environment, display: first.display })).mainPage();
  await second.getByText("新建连接").first().waitFor();
  await openSettings(second, "backup");
  await button(second, "选择备份文件").click();
  await button(second, /^确认导入/).click();
  await second.getByPlaceholder("凭据密码").fill("correct horse");
  await second.keyboard.press("Enter");
  await connectToShop(second);
});
