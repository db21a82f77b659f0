import assert from "node:assert/strict";
import { createReadStream, existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import type { Locator, Page } from "playwright-core";
import { installation } from "../desktop/installation.ts";
import { createHome, profileIn, waitForMouseInput } from "./support/browser.ts";
import {
  connectToWindow,
  deriveUpdatePackage,
  packageProgram,
  pressToClose,
  runScript,
  startPackagedProgram,
  waitForSlowStep,
} from "./support/packaged-program.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { startUpdateService } from "./support/update-service.ts";

test("an installed program updates itself, keeps its connections, and survives a broken release", {
  timeout: 1_200_000,
}, async (t) => {
  const [server, service] = await Promise.all([startSshServer(t), startUpdateService(t)]);
  const [privateKey = "", publicKey = ""] = await runScript("release.ts", "keys", createHome(t));
  const { installDir, updatePackage } = await packageProgram(t, "--service", service.url, "--public-key", publicKey);
  const dataDir = path.join(installDir, "data");
  let checks = 0;
  const publish = async (version: string, files?: Record<string, string>) => {
    const zip = deriveUpdatePackage(updatePackage, version, files);
    const [manifestPath = ""] = await runScript(
      "release.ts",
      "sign",
      zip,
      "--key",
      privateKey,
      "--url",
      `${service.url}/zip`,
    );
    const manifest = readFileSync(manifestPath);
    service.routes["/api/latest"] = (response) => response.end(manifest, () => checks++);
    service.routes["/zip"] = (response) =>
      createReadStream(zip).pipe(response.writeHead(200, { "Content-Length": statSync(zip).size }));
  };
  const press = (place: Page | Locator, name: string) => place.getByRole("button", { name, exact: true }).click();
  const openShop = async (page: Page) => {
    for (const name of ["新建标签", "连接 shop"]) await press(page, name);
    await page
      .locator(".xterm-rows:visible")
      .getByText(/^tester\$/)
      .waitFor();
  };
  const openWindow = async (previous?: Page) => {
    await waitForSlowStep(() => !previous?.context().browser()?.isConnected());
    const page = await connectToWindow(t, profileIn(first.home, true));
    await page.getByText("新建连接").first().waitFor();
    await waitForMouseInput(page);
    return page;
  };
  const versionOf = (page: Page) => page.evaluate(() => window.zyravik.system.getAppVersion());

  await publish("99.0.0");
  const first = await startPackagedProgram(t, installDir, {
    environment: { NODE_EXTRA_CA_CERTS: service.certificatePath },
  });
  let page = await openWindow();
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), server.connection({ name: "shop" }));
  await openShop(page);
  await press(page, "更新");
  // The open session is not ended unasked, and a refusal costs no second download.
  for (const name of ["重启更新", "取消", "重启更新"]) await press(page, name);
  assert.equal(existsSync(path.join(dataDir, "update-in-progress.json")), false);
  await pressToClose(page, /退出/);
  assert.equal(await first.exitCode, 0);

  page = await openWindow(page);
  assert.equal(await versionOf(page), "99.0.0");
  await openShop(page);
  const temporaryProfiles = () => readdirSync(path.join(first.home, "tmp")).filter((name) => /-browser-/.test(name));
  await waitForSlowStep(() => temporaryProfiles().length === 0); // the progress window has closed itself
  await waitForSlowStep(() => readdirSync(path.join(dataDir, ".updates")).length === 0);
  assert.deepEqual(readdirSync(installDir).sort(), ["app", "data", "zyravik"]);
  assert.deepEqual(
    service.posts.map(([, body]) => JSON.parse(body).version),
    [installation.version, "99.0.0"],
  );

  // The check at the start has to find nothing, or it would take the place of the one that is asked for below.
  await waitForSlowStep(() => checks === 2);
  // Only the page of this version is broken. Its core works, so that only the window can detect the failure.
  const [script = ""] =
    /assets\/start-[^"]+\.js/.exec(readFileSync(path.join(installDir, "app/dist/renderer/index.html"), "utf8")) ?? [];
  await publish("100.0.0", { [`app/dist/renderer/${script}`]: "throw new Error('broken');" });
  await press(page, "菜单");
  await page.getByRole("menuitem", { name: "关于 Zyravik" }).click();
  for (const name of ["检查更新", "立即下载", "重启更新"]) await press(page.getByRole("dialog"), name);
  await pressToClose(page, /退出/);
  const progress = await connectToWindow(t, path.join(first.home, "tmp", "zyravik-browser-*"));
  await progress.getByText("新版本没有显示窗口").waitFor();
  await waitForMouseInput(progress);
  await pressToClose(progress, "关闭");
  await waitForSlowStep(() => temporaryProfiles().length === 0);

  page = await openWindow(page);
  await waitForSlowStep(() => !existsSync(path.join(dataDir, "update-failed.json"))); // the window has reported it
  assert.equal(await versionOf(page), "99.0.0");
  await openShop(page);
  assert.deepEqual(readdirSync(installDir).sort(), ["app", "data", "zyravik"]);
});
