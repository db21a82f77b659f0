import assert from "node:assert/strict";
import { after, type TestContext, test } from "node:test";
import type { Locator, Page } from "playwright-core";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import type { PageOptions } from "../../../tests/support/page.ts";
import { connection } from "../../../tests/support/records.ts";
import { StandInCore } from "../../../tests/support/stand-in-core.ts";
import { openStoredData } from "../../../tests/support/stored-data.ts";
import { waitUntil } from "../../../tests/support/wait.ts";
import { openWorkbenchPage } from "../../../tests/support/workbench-page.ts";

const data = await openStoredData();
after(data.remove);
data.registerHandlers();

/** A window before the real connection store, which holds the connections given. */
async function openWindow(t: TestContext, connections: ConnectionConfig[] = [], options: PageOptions = {}) {
  const { store, system } = data.openBridgedPage().zyravik;
  for (const { id } of await store.getConnections()) await store.deleteConnection(id);
  for (const record of connections) await store.saveConnection(record);
  const core = new StandInCore();
  core.settings.language = "en-US";
  Object.assign(core.handlers, {
    "store:get-connections": store.getConnections,
    "store:save-connection": store.saveConnection,
    "system:encrypt-password": system.encryptPassword,
  });
  const { page } = await openWorkbenchPage(t, { core, ...options });
  await page.getByRole("button", { name: "New Connection" }).waitFor();
  return { core, page, dialog: page.locator(".connection-dialog"), read: () => store.getConnections() };
}

const isFocused = (field: Locator) => field.and(field.page().locator(":focus")).waitFor();
const button = (place: Page | Locator, name: string) => place.getByRole("button", { name, exact: true });

async function editFirst(page: Page): Promise<void> {
  await page.locator(".recent-connections__row").first().click({ button: "right" });
  await page.getByRole("menuitem", { name: "Edit" }).click();
  await isFocused(page.locator("#connection-name"));
}

test("a newcomer types a host and a password, and is on the way", async (t) => {
  const { core, page, dialog, read } = await openWindow(t);
  await button(page, "New Connection").click();
  await isFocused(dialog.getByLabel("Name", { exact: true }));
  await dialog.getByLabel("Host").click();
  await page.keyboard.type("192.0.2.7");
  await page.keyboard.press("Enter");
  // The name was filled in from the host, so only the password is missing.
  await isFocused(dialog.getByLabel("Password", { exact: true }));
  assert.equal(await dialog.getByRole("alert").count(), 1);

  await page.keyboard.type("secret");
  await page.keyboard.press("Enter");
  await page.getByRole("tab", { name: "192.0.2.7" }).waitFor();
  assert.equal(await dialog.count(), 0);
  const [saved] = await read();
  assert.ok(saved);
  assert.deepEqual([saved.name, saved.host, saved.port, saved.username], ["192.0.2.7", "192.0.2.7", 22, "root"]);
  assert.equal(data.stores.decryptPassword(saved.password ?? ""), "secret");
  const [[asked]] = core.callsOf("ssh:connect") as [[ConnectionConfig]];
  assert.equal(asked.password, saved.password);

  // A mistyped password is told once, by the question for another.
  const [sessionId = ""] = core.sessions.keys();
  core.emit("ssh:error", sessionId, "All configured authentication methods failed", "authentication");
  await page.getByText("Incorrect password").waitFor();
  assert.equal(await page.locator(".notice").count(), 0);
});

test("a form asks about changes, not about touches, and Escape closes only what is in front", async (t) => {
  const { page, dialog, read } = await openWindow(t, [connection({ lastConnectedAt: 1 })]);
  const question = page.getByRole("dialog", { name: "Unsaved changes" });
  await editFirst(page);
  const name = dialog.getByLabel("Name", { exact: true });
  await name.fill("other");
  await name.fill("web-01");
  await dialog.getByRole("radio", { name: "RDP" }).click();
  await page.keyboard.press("ArrowLeft");
  await dialog.getByRole("tab", { name: "Advanced options" }).click();
  await dialog.getByLabel("SOCKS5 proxy").click();
  await dialog.getByLabel("SOCKS5 proxy").click();
  await page.keyboard.press("Escape");
  await dialog.waitFor({ state: "detached" });

  await editFirst(page);
  await name.fill("other");
  await dialog.getByLabel("Auth").click();
  await page.getByRole("option").first().waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("option").first().waitFor({ state: "detached" });
  assert.equal(await question.count(), 0);
  await page.keyboard.press("Escape");
  await isFocused(button(question, "Save"));
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
  assert.equal(await name.inputValue(), "other");
  await page.keyboard.press("Control+w");
  await button(question, "Discard").click();
  await dialog.waitFor({ state: "detached" });
  assert.equal((await read())[0]?.name, "web-01");
});

test("a wrong number stays as it was typed and is found in whatever section it lies", async (t) => {
  const { page, dialog, read } = await openWindow(t);
  await page.keyboard.press("Control+n");
  await dialog.getByLabel("Host").fill("192.0.2.7");
  await dialog.getByRole("tab", { name: "Advanced options" }).click();
  const timeout = dialog.getByLabel("Connection Timeout");
  await timeout.fill("+1e3");
  await page.keyboard.press("Tab");
  await dialog.getByRole("tab", { name: "Tunnel" }).click();
  await button(dialog, "Save").click();
  await isFocused(timeout);
  assert.equal(await timeout.inputValue(), "+1e3");
  assert.equal(await dialog.getByText("must be an integer from 1000 to 300000").count(), 2);
  await dialog.locator("[role=tab][aria-invalid]", { hasText: "Basic information" }).waitFor();

  await page.keyboard.press("Control+a");
  await page.keyboard.type("02000");
  await page.keyboard.press("ArrowUp");
  assert.equal(await timeout.inputValue(), "3000");
  await button(dialog, "Save").click();
  await isFocused(dialog.getByLabel("Password", { exact: true }));
  await page.keyboard.type("secret");
  await button(dialog, "Save").click();
  await dialog.waitFor({ state: "detached" });
  assert.equal((await read())[0]?.connectTimeout, 3000);
});

test("one save at a time, which nothing interrupts, and a refused one leaves the form as it was", async (t) => {
  const { core, page, dialog } = await openWindow(t, [connection({ lastConnectedAt: 1, password: "safe:" })]);
  const answers: ((error?: Error) => void)[] = [];
  core.handlers["store:save-connection"] = () =>
    new Promise<void>((resolve, reject) => answers.push((error) => (error ? reject(error) : resolve())));
  await editFirst(page);
  await dialog.getByLabel("Name", { exact: true }).fill("other");
  await button(dialog, "Save").dblclick();
  await waitUntil(() => answers.length === 1);
  await page.keyboard.press("Escape");
  await page.keyboard.press("Control+Enter");
  assert.ok(await button(dialog, "Cancel").isDisabled());
  assert.equal(await page.getByRole("dialog").count(), 1);

  answers[0]?.(new Error("the disk is full"));
  await dialog.getByRole("alert").getByText("Save failed: the disk is full").waitFor();
  assert.equal(await dialog.getByLabel("Name", { exact: true }).inputValue(), "other");
  await dialog.getByLabel("Auth").press("Control+Enter");
  await waitUntil(() => answers.length === 2);
  answers[1]?.();
  await dialog.waitFor({ state: "detached" });
  assert.equal(answers.length, 2);
});

test("a key that cannot be used is refused for what it is, wherever a key is asked for", async (t) => {
  const { core, page, dialog } = await openWindow(t);
  const files = new Map([
    ["id.pem", "\n ssh-ed25519 AAAA me@here\n"],
    ["id.ppk", "PuTTY-User-Key-File-3: ssh-ed25519\r\nEncryption: none\r\n"],
    ["id.pub", "-----BEGIN OPENSSH PRIVATE KEY-----\nAAAA\n"],
  ]);
  let chosen = "id.pem";
  core.handlers["system:select-file"] = () => chosen;
  core.handlers["system:read-text-file"] = (path: string) => files.get(path);
  await page.keyboard.press("Control+n");
  const choose = async (place: Locator) => {
    await place.getByLabel("Auth").click();
    await page.getByRole("option", { name: "Private Key" }).click();
    chosen = "id.pem";
    await button(place, "Choose file").click();
    await place.getByText("not a .pub public key file").waitFor();
    chosen = "id.ppk";
    await button(place, "Choose file").click();
    await place.getByText("export it as an OpenSSH key").waitFor();
    chosen = "id.pub";
    await button(place, "Choose file").click();
    await place.getByText("export it as an OpenSSH key").waitFor({ state: "detached" });
    assert.equal(await place.getByLabel("Private Key").inputValue(), files.get("id.pub"));
  };
  await choose(dialog);
  await dialog.getByRole("tab", { name: "Advanced options" }).click();
  await dialog.getByLabel("Jump host / ProxyJump").click();
  await choose(dialog.getByRole("group", { name: "Jump host 1" }));
});

test("a remote desktop is not told what an SSH connection lacks", async (t) => {
  const { page, dialog, read } = await openWindow(t);
  await page.keyboard.press("Control+n");
  await dialog.getByLabel("Host").fill("192.0.2.7");
  await dialog.getByRole("tab", { name: "Advanced options" }).click();
  await dialog.getByLabel("Heartbeat").fill("often");
  await dialog.getByRole("tab", { name: "Basic" }).click();
  await button(dialog, "Save").click();
  await dialog.getByRole("alert").getByText("Heartbeat interval must be").first().waitFor();
  await dialog.getByLabel("SOCKS5 proxy").click();
  await dialog.getByRole("tab", { name: "Basic" }).click();
  await dialog.getByText("or enable SSH Agent").waitFor();
  await dialog.getByRole("radio", { name: "RDP" }).click();
  await dialog.getByText("or enable SSH Agent").waitFor({ state: "detached" });
  await dialog.getByRole("tab", { name: "Display & resources" }).and(dialog.locator(":not([aria-invalid])")).waitFor();
  await button(dialog, "Save").click();
  await dialog.getByText("Enter the Remote Desktop password").waitFor();
  await dialog.getByLabel("Password", { exact: true }).fill("secret");
  await button(dialog, "Save").click();
  await dialog.waitFor({ state: "detached" });
  const [saved] = await read();
  assert.deepEqual([saved?.type, saved?.proxy, saved?.keepAliveInterval], ["rdp", undefined, 30]);
});

test("a size of its own and fitting to the window turn each other off", async (t) => {
  const { page, dialog } = await openWindow(t, [], { screen: { width: 1920, height: 1080 } });
  await page.keyboard.press("Control+n");
  await dialog.getByRole("radio", { name: "RDP" }).click();
  await dialog.getByRole("tab", { name: "Display & resources" }).click();
  const own = dialog.getByLabel("Enable resolution settings");
  const fitting = dialog.getByLabel("Fit remote desktop to window");
  const width = dialog.getByLabel("Width");
  const choose = async (name: string) => {
    await dialog.getByLabel("Resolution", { exact: true }).click();
    await page.getByRole("option", { name }).click();
  };
  await fitting.click();
  await own.click();
  assert.ok(!(await fitting.isChecked()));
  await choose("1280 × 720");
  assert.deepEqual([await width.isDisabled(), await width.inputValue()], [true, "1280"]);
  await choose("Custom");
  await width.fill("300");
  await button(dialog, "Save").click();
  await isFocused(width);
  await fitting.click();
  assert.ok(!(await own.isChecked()));
  assert.equal(await dialog.getByRole("alert").count(), 0);
  await own.click();
  await choose("Current display");
  assert.ok(!(await own.isChecked()));
});

test("several tunnels are deleted by keyboard, one after another", async (t) => {
  const { page, dialog } = await openWindow(t);
  await page.keyboard.press("Control+n");
  await dialog.getByRole("tab", { name: "Tunnel" }).click();
  const add = button(dialog, "Add");
  await add.click();
  await add.click();
  await button(dialog, "Delete").first().press("Enter");
  await dialog.getByRole("group", { name: "Tunnel 2" }).waitFor({ state: "detached" });
  await isFocused(button(dialog, "Delete"));
  await page.keyboard.press("Enter");
  await dialog.getByText("No tunnel rules").waitFor();
  await isFocused(add);
});

test("the Enter that ends a composition only ends that", async (t) => {
  const { page, dialog } = await openWindow(t);
  await page.keyboard.press("Control+n");
  const name = dialog.getByLabel("Name", { exact: true });
  await isFocused(name);
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
  const keyboard = await page.context().newCDPSession(page);
  await keyboard.send("Input.imeSetComposition", { text: "ceshi", selectionStart: 5, selectionEnd: 5 });
  await keyboard.send("Input.insertText", { text: "测试" });
  // Some input methods end the composition first and let the key through after it.
  await page.keyboard.press("Enter");
  assert.equal(await name.inputValue(), "测试");
  assert.equal(await dialog.getByRole("alert").count(), 0);

  await page.clock.runFor(17);
  await page.keyboard.press("Enter");
  await dialog.getByRole("alert").first().waitFor();
});
