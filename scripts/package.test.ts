import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { connectToWindow, packageProgram, startPackagedProgram } from "../tests/support/packaged-program.ts";

test("the package runs where it is unpacked, but not while it is being replaced", async (t) => {
  const { installDir } = await packageProgram(t);
  const marker = path.join(installDir, "data", "update-in-progress.json");
  const resetRequest = path.join(installDir, "data", "factory-reset.pending");
  mkdirSync(path.dirname(marker));
  writeFileSync(resetRequest, "");
  // A start time in the future keeps the marker valid, however slow this machine is.
  writeFileSync(marker, JSON.stringify({ targetVersion: "2.0.0", startedAt: Date.now() + 3_600_000 }));
  const refused = await startPackagedProgram(t, installDir);
  const { home, display } = refused;
  const refusal = await connectToWindow(t, path.join(home, "tmp", "zyravik-browser-*"));
  await refusal.getByRole("heading", { name: "正在安装更新（v2.0.0），请稍候" }).waitFor();
  assert.ok(existsSync(resetRequest));

  // The refused start holds nothing that the new version needs, and its box closes by itself.
  rmSync(marker);
  const application = await startPackagedProgram(t, installDir, { home, display });
  assert.equal(await refused.exitCode, 0);

  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  const service = await page.evaluate(() => window.zyravik.updater.getService());
  assert.deepEqual(service, { hasUpdateService: false, hasFeedbackService: false, website: "" });
  await page.evaluate(() => {
    const connection = {
      id: "shop",
      name: "shop",
      type: "ssh",
      host: "shop.invalid",
      port: 22,
      username: "u",
    } as const;
    window.zyravik.store.keepPageStorage({ "zyravik.trial": "kept" });
    return window.zyravik.store.saveConnection({ ...connection, authMethod: "password" });
  });
  application.process.kill("SIGTERM");
  assert.equal(await application.exitCode, 0);

  // Most memory sticks have a file system without symbolic links, so the data must not need any.
  const data = readdirSync(path.join(installDir, "data"), { recursive: true, withFileTypes: true });
  assert.deepEqual(
    data.filter((entry) => !entry.isFile() && !entry.isDirectory()),
    [],
  );
  // Another computer has another home, and the stick brings all that counts.
  const elsewhere = await startPackagedProgram(t, installDir, { display });
  const otherPage = await elsewhere.mainPage();
  const connections = await otherPage.evaluate(() => window.zyravik.store.getConnections());
  assert.deepEqual(
    connections.map(({ name }) => name),
    ["shop"],
  );
  assert.equal(await otherPage.evaluate(() => localStorage.getItem("zyravik.trial")), "kept");
});
