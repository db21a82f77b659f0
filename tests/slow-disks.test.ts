import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { readFileSync, symlinkSync } from "node:fs";
import path from "node:path";
import { test } from "node:test";
import { createHome, startApplication } from "./support/browser.ts";
import { connectInEnglish } from "./support/connected-window.ts";
import { dropFiles } from "./support/drop-files.ts";
import { giveToOrdinaryAccount } from "./support/ordinary-account.ts";
import { createSlowDisk } from "./support/slow-disk.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { assertCopied, createPlaces, writeFiles } from "./support/transfers.ts";
import { waitUntil } from "./support/wait.ts";

test("a disk that does not answer holds up only what is on it, and a quit loses nothing", async (t) => {
  const server = await startSshServer(t);
  const home = createHome(t);
  const disk = createSlowDisk(home);
  const content = randomBytes(20_000_000);
  const names = Array.from({ length: 40 }, (_, index) => `photo ${index}`);
  writeFiles(disk.folder, { "up.bin": content, ...Object.fromEntries(names.map((name) => [name, name])) });
  const link = path.join(home, "link to the disk");
  symlinkSync(disk.folder, link);
  giveToOrdinaryAccount(home);
  const remote = createPlaces(server, { item: content }, { "photo 0": "old" });
  const other = createPlaces(server, { item: content });

  const connection = server.connection();
  const application = await startApplication(t, { home, environment: disk.environment });
  const page = await application.mainPage();
  await connectInEnglish(page, connection);
  const sessionId = await page.evaluate(async (config) => {
    const connected = new Promise((resolve) => window.zyravik.ssh.onConnected(resolve));
    const id = await window.zyravik.ssh.connect(config);
    await connected;
    return id;
  }, connection);
  /** Both move at this moment, slowly enough to still do so when the disk falls silent. */
  disk.setSpeed({ bytesPerSecond: 1_000_000 });
  const started = await page.evaluateHandle(
    async ([sessionId, folder, { from, targetDir }]) => {
      const { sftp } = window.zyravik;
      const moving = new Set<string>();
      sftp.onTransferProgress((item) => item.transferred > 0 && moving.add(item.id));
      const results = Promise.all([
        sftp.upload(sessionId, `${folder}/up.bin`, `${targetDir}/up.bin`, "up"),
        sftp.download(sessionId, from, `${folder}/down.bin`, "down", false, false),
      ]);
      results.catch(() => {});
      return { moving };
    },
    [sessionId, link, remote] as const,
  );
  await waitUntil(() => started.evaluate(({ moving }) => moving.size === 2));
  disk.fallSilent();

  await page.locator(`[role=grid] [data-path="${server.home}/${path.basename(remote.root)}"]`).dblclick();
  await page.locator(`[role=grid] [data-path="${remote.targetDir}"]`).dblclick();
  await dropFiles(
    page.locator(`[role=grid] [data-path="${remote.targetDir}/photo 0"]`),
    names.map((name) => path.join(disk.folder, name)),
  );
  await page.locator(".transfer-row", { hasText: "photo 0" }).waitFor();

  await page.locator(".xterm-helper-textarea:visible").focus();
  await page.keyboard.type("echo $((123 * 457))\n");
  await page.locator(".xterm-rows:visible").getByText("56211").waitFor();
  const cancelled = await page.evaluate(
    async ([sessionId, config, folder, { from, to }]) => {
      const { ssh, sftp, store } = window.zyravik;
      const settings = await store.getSettings();
      await store.saveSettings({ ...settings, theme: "dark" });
      const found = new Promise((resolve) => {
        ssh.onConnected(resolve);
        ssh.onHostKeyVerify(resolve);
      });
      await Promise.all([found, ssh.connect(config)]);
      const late = sftp.download(sessionId, from, `${folder}/late.bin`, "late", false, false);
      const next = sftp.upload(sessionId, from, to, "other"); // Gets the place that the cancelled download had.
      await sftp.cancel("late");
      await next;
      await sftp.pause("down");
      void sftp.resume(sessionId, "down"); // Waits for the disk.
      return late;
    },
    [sessionId, { ...connection, host: "localhost" }, disk.folder, other] as const,
  );
  assert.deepEqual(cancelled, { ok: false, cancelled: true });
  await assertCopied(other);

  await page.evaluate(() => window.zyravik.window.requestAppQuit());
  const confirm = page.getByRole("button", { name: "Quit", exact: true });
  await confirm.click().catch(() => {}); // The page may go before the click has ended.
  await application.exitCode;
  const stored = (file: string) => JSON.parse(readFileSync(path.join(home, "data", file), "utf8"));
  assert.equal(stored("settings.json").theme, "dark");
  const records: Record<string, { lastUpdatedAt: number }> = stored("transfer-state.json");
  const resumable = Object.keys(records).filter((id) => records[id]?.lastUpdatedAt);
  assert.deepEqual(resumable.sort(), ["down", "up"]);
});
