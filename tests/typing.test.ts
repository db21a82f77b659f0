import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { openConnectedWindow } from "./support/connected-window.ts";
import { startDelayRelay } from "./support/delay-relay.ts";
import { dropFiles } from "./support/drop-files.ts";
import { pointAt, slowDown, useRealFocus } from "./support/real-input.ts";
import { startSshServer } from "./support/ssh-server.ts";

test("a page that is held up takes each key once, and a paste gets the last copy, before what is typed after it", async (t) => {
  const server = await startSshServer(t);
  const { application, page } = await openConnectedWindow(t, server.connection({ name: "shop" }));
  const { display } = application;
  const rows = page.locator(".xterm-rows:visible");
  await useRealFocus(page);
  await slowDown(page, "keypress", "mouseup");

  display.input("type", "--delay", "0", "echo Up AND down");
  display.input("key", "Return");
  const line = rows.getByText("Up AND down", { exact: true });
  await line.waitFor();

  display.input("type", "--delay", "0", "echo ");
  await pointAt(display, line);
  display.input("click", "--repeat", "3", "--delay", "20", "1", "click", "3", "type", "--delay", "0", " AND on");
  display.input("key", "Return");
  await rows.getByText("Up AND down AND on", { exact: true }).waitFor();
});

test("what is typed for a shell answers no question that comes up meanwhile, and reaches the shell whole", async (t) => {
  const server = await startSshServer(t);
  const { port } = await startDelayRelay(t, { port: server.port, delayMs: 150 });
  const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));
  const remote = path.join(server.home, "notes.txt");
  writeFileSync(remote, "of the server");
  const { application, page } = await openConnectedWindow(t, server.connection({ port, knownHosts }));
  const { display, home } = application;
  writeFileSync(path.join(home, "notes.txt"), "of this computer");
  const listed = page.locator(`[role=grid] [data-path="${remote}"]`);
  await listed.waitFor();

  await useRealFocus(page);
  await pointAt(display, page.locator(".terminal-pane:visible"));
  display.input("click", "1");
  await dropFiles(listed, [path.join(home, "notes.txt")]);
  display.input("type", "--delay", "50", "echo one  two and three and four and five and six and $((6 * 7))");
  display.input("key", "Return");
  await page.locator(".xterm-rows:visible").getByText("one two and three and four and five and six and 42").waitFor();
  const question = page.getByRole("dialog", { name: "File already exists" });
  await question.waitFor();
  // After a pause the question has the focus, and still nobody has looked.
  await question.and(page.locator(":focus")).waitFor();
  display.input("type", "--delay", "50", "ls -l ");
  display.input("key", "Return");
  await question.waitFor();
  assert.equal(readFileSync(remote, "utf8"), "of the server");
});
