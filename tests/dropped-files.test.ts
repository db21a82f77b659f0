import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import { createHome, startApplication } from "./support/browser.ts";
import { connectInEnglish, openConnectedWindow } from "./support/connected-window.ts";
import { showFilesToDrag } from "./support/drag-files.ts";
import { giveToOrdinaryAccount } from "./support/ordinary-account.ts";
import { pointAt } from "./support/real-input.ts";
import { writeTree } from "./support/remote-tree.ts";
import { silentWav } from "./support/silent-wav.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

test("a file that is dropped quickly is uploaded, and opens nowhere else", async (t) => {
  const server = await startSshServer(t);
  const remote = writeTree(server, "shop", { "first.txt": "", "second.txt": "", "clip.wav": silentWav() });
  const home = createHome(t);
  const file = path.join(home, "报告 1.txt");
  writeFileSync(file, "content");
  giveToOrdinaryAccount(home);

  // Many systems name a locale that is not installed.
  const application = await startApplication(t, { environment: { LANG: "de_ZZ.UTF-8" } });
  const page = await application.mainPage();
  await connectInEnglish(page, server.connection());
  const { display } = application;
  const listed = (name: string) => page.locator(`[role=grid] [data-path="${remote}/${name}"]`).getByText(name);
  await page.locator(`[role=grid] [data-path="${remote}"]`).dblclick();
  await listed("first.txt").waitFor();
  const files = await showFilesToDrag(t, display, [file]);

  /** With a last movement to another place, quicker than the page answers it. */
  const dropQuickly = async (target: Locator) => {
    await files.grab();
    await files.moveOver(listed("first.txt"), files.isAccepted);
    await pointAt(display, target);
    await files.release();
  };
  for (const place of [".xterm:visible", "[role=tablist]", "input:visible"]) {
    await dropQuickly(page.locator(place).first());
  }

  await listed("clip.wav").dblclick();
  const preview = page.locator(".media-card iframe");
  const frame = await (await preview.elementHandle())?.contentFrame();
  assert.ok(frame);
  await frame.locator("audio").waitFor();
  const moves = await frame.evaluateHandle(() => {
    const seen: Event[] = [];
    addEventListener("dragover", (event) => seen.push(event));
    return seen;
  });
  await files.grab();
  await files.moveOver(preview, () => moves.evaluate(({ length }) => length > 3));
  await files.release();
  assert.ok(!existsSync(path.join(remote, path.basename(file))));

  await dropQuickly(listed("second.txt"));
  await listed(path.basename(file)).waitFor();
  await waitUntil(() => readFileSync(path.join(remote, path.basename(file)), "utf8") === "content");
  assert.equal(display.findWindows("--class", "Zyravik").length, 1);
  assert.match(page.url(), /^https:\/\/zyravik\.localhost\//);
});

test("a selected text can be dragged to another place of its field", async (t) => {
  const server = await startSshServer(t);
  const { application, page } = await openConnectedWindow(t, server.connection());
  const { display } = application;
  const field = page.getByPlaceholder("Enter command");
  await field.fill("first second");
  await field.evaluate((input: HTMLInputElement) => input.setSelectionRange(0, "first".length));
  const { width } = (await field.boundingBox()) ?? assert.fail();
  await pointAt(display, field);
  display.input("mousemove_relative", "--", `${Math.round(15 - width / 2)}`, "0", "mousedown", "1");
  for (let step = 0; step < 10; step += 1) display.input("mousemove_relative", "--", "10", "0", "sleep", "0.05");
  await pointAt(display, field);
  display.input("mousemove_relative", "--", "5", "0", "sleep", "0.1", "mouseup", "1");
  await waitUntil(async () => (await field.inputValue()) === " secondfirst");
});
