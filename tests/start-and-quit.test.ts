import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import fs from "node:fs";
import net from "node:net";
import path from "node:path";
import test from "node:test";
import { crashPage, createHome, profileIn, type RunningApplication, startApplication } from "./support/browser.ts";
import { startDisplay } from "./support/display.ts";
import { createOrdinaryAccount, giveToOrdinaryAccount } from "./support/ordinary-account.ts";
import { connectToWindow, killProcessesOf } from "./support/packaged-program.ts";
import { waitUntil } from "./support/wait.ts";

const quitLog = ({ home }: { home: string }) =>
  fs.readFileSync(path.join(home, "tmp/zyravik-quit.log"), "utf8").trimEnd().split("\n");
/** The lines without their times, and with the process ids by name. */
const events = (application: RunningApplication) =>
  quitLog(application).map((line) => line.replace(/^\[\d{13}\] /, "").replace(/=\d{2,}/g, "=<id>"));

const CLEAN_SHUTDOWN = [
  "window-all-closed",
  "forceQuit ENTER isQuitting=true",
  "forceQuit SKIP",
  "forceQuit EXIT calling app.quit()",
  "before-quit",
  "will-quit",
  "forceQuit ENTER isQuitting=true",
  "forceQuit SKIP",
  "exit code=0",
];

test("the window opens, a second start brings it forward, and closing it ends the application", async (t) => {
  const first = await startApplication(t);
  const page = await first.mainPage();
  await page.getByText("新建连接").first().waitFor();
  const { display, home } = first;
  const windowId = await display.waitForWindow("--name", "^Zyravik$");
  display.input("windowminimize", windowId);
  await waitUntil(() => !display.findWindows("--name", "Zyravik").includes(windowId));

  const second = await startApplication(t, { display, home });
  assert.equal(await second.exitCode, 0);
  await waitUntil(() => display.input("getactivewindow") === windowId);
  assert.deepEqual(events(first), [
    "START pid=<id> ppid=<id>",
    "START pid=<id> ppid=<id>",
    "Another instance is already running, quitting",
  ]);

  display.input("key", "alt+F4");
  assert.equal(await first.exitCode, 0);
  assert.deepEqual(events(first).slice(3), [
    "window-all-closed",
    "forceQuit ENTER isQuitting=false",
    ...CLEAN_SHUTDOWN.slice(3),
  ]);
});

test("a window comes back in the size it was left, and its own buttons close it where there is no frame", async (t) => {
  const display = await startDisplay(t, { hasWindowManager: false });
  const home = createHome(t);
  const first = await startApplication(t, { display, home });
  const page = await first.mainPage();
  await page.getByText("新建连接").first().waitFor();
  const windowId = await display.waitForWindow("--name", "^Zyravik$");
  display.input("windowsize", windowId, "1111", "777");
  const settings = path.join(home, "data/settings.json");
  await waitUntil(() => JSON.parse(fs.readFileSync(settings, "utf8")).window.width === 1111);
  await page
    .getByRole("button", { name: "关闭", exact: true })
    .click()
    .catch(() => {}); // the page may go before the click has ended
  assert.equal(await first.exitCode, 0);

  const second = await startApplication(t, { display, home });
  const size = await (await second.mainPage()).evaluate(() => [outerWidth, outerHeight]);
  assert.deepEqual(size, [1111, 777]);
});

test("a size from the status bar is the window's own and is kept; Ctrl+W on the last empty tab ends all", async (t) => {
  const application = await startApplication(t);
  const page = await application.mainPage();
  await page.getByRole("button", { name: "小", exact: true }).click();
  await waitUntil(() => {
    const [id = ""] = application.display.findWindows("--name", "^Zyravik$");
    const { width, height } = application.display.frameOf(id);
    return width === 1100 && height === 720;
  });
  const settings = path.join(application.home, "data/settings.json");
  await waitUntil(() => JSON.parse(fs.readFileSync(settings, "utf8")).window.width === 1100);
  await page.keyboard.press("Control+w").catch(() => {}); // the page may go before the key is up
  assert.equal(await application.exitCode, 0);
});

test("neither unreadable settings nor a missing temporary directory keep anybody out of the window", async (t) => {
  const home = createHome(t);
  fs.mkdirSync(path.join(home, "data/settings.json"), { recursive: true });
  const application = await startApplication(t, { home, environment: { TMPDIR: "/nowhere" } });
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
});

test("a window whose page has crashed comes back by itself", async (t) => {
  const application = await startApplication(t);
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  await crashPage(page);
  const next = await application.mainPage();
  await next.getByText("新建连接").first().waitFor();
});

test("a quit names what it would end, and a server that hangs does not hold it up", async (t) => {
  const silentServer = net.createServer(() => {}).listen(0, "127.0.0.1");
  t.after(() => silentServer.close());
  await new Promise((resolve) => silentServer.once("listening", resolve));
  const { port } = silentServer.address() as net.AddressInfo;

  const application = await startApplication(t);
  const page = await application.mainPage();
  await page.getByText("新建连接").first().waitFor();
  const connection = { id: "silent", name: "silent", type: "ssh", host: "127.0.0.1", port, username: "u" } as const;
  await page.evaluate((record) => window.zyravik.ssh.connect({ ...record, authMethod: "password" }), connection);

  const askToQuit = () => page.evaluate(() => window.zyravik.window.requestAppQuit());
  const question = page.getByText("当前有 1 个 SSH 会话");
  await askToQuit();
  await question.waitFor();
  await askToQuit();
  await page.getByRole("button", { name: "取消" }).click();
  await question.waitFor({ state: "detached" });
  assert.deepEqual(events(application).slice(1), [], "nothing has ended");

  await askToQuit();
  const confirm = page.getByRole("button", { name: "退出", exact: true });
  await confirm.click().catch(() => {}); // the page may go before the click has ended
  assert.equal(await application.exitCode, 0);
  assert.deepEqual(events(application).slice(1), ["forceQuit ENTER isQuitting=false", ...CLEAN_SHUTDOWN]);
});

test("a second signal changes nothing about the exit under way", async (t) => {
  const application = await startApplication(t);
  await application.mainPage();
  application.process.kill("SIGINT");
  application.process.kill("SIGTERM");
  assert.equal(await application.exitCode, 0);
  const lines = events(application);
  assert.deepEqual(lines.filter((line) => line.startsWith("SIG")).sort(), ["SIGINT", "SIGTERM"]);
  assert.equal(lines.filter((line) => line === "forceQuit ENTER isQuitting=false").length, 1);
  assert.equal(lines.at(-1), "exit code=0");
});

test("a start during an update waits in a box, and goes on when the installer is killed", async (t) => {
  const home = createHome(t);
  const [program, ...args] = createOrdinaryAccount(home, import.meta.dirname).command("sleep", "3600");
  const installer = spawn(program, args, { env: { HOME: home } });
  const marker = { startedAt: 0, heartbeatAt: Date.now() + 3_600_000, installerPid: installer.pid };
  fs.mkdirSync(path.join(home, "data"));
  fs.writeFileSync(path.join(home, "data/update-in-progress.json"), JSON.stringify(marker));
  giveToOrdinaryAccount(home);

  const application = await startApplication(t, { home });
  t.after(() => waitUntil(() => !killProcessesOf(home)));
  const box = await connectToWindow(t, path.join(home, "tmp/zyravik-browser-*"));
  await box.getByText("正在安装更新").waitFor();
  installer.kill();
  assert.equal(await application.exitCode, 0);
  const next = await connectToWindow(t, profileIn(home, false));
  await next.getByText("上次更新没有正常结束").waitFor();
});

for (const [missing, environment, advice] of [
  ["display", { DISPLAY: "" }, /需要图形显示.*xvfb-run.*needs a display/],
  ["browser", { PATH: "" }, /没有安装.*Chromium.*none of them/],
  ["sandbox", {}, /沙箱.*(apt-get install chromium-sandbox|用户命名空间).*no sandbox/],
] as const) {
  test(`without a ${missing} the first start says in both languages what helps, in its terminal, a box and the log`, async (t) => {
    const home = createHome(t);
    const boxes = path.join(home, "boxes");
    fs.writeFileSync(path.join(home, "zenity"), `#!/bin/sh\necho "$@" >>"${boxes}"\n`, { mode: 0o755 });
    const PATH = "PATH" in environment ? home : home + path.delimiter + process.env.PATH;
    const canMakeSandbox = missing !== "sandbox";
    const application = await startApplication(t, { home, canMakeSandbox, environment: { ...environment, PATH } });
    assert.equal(await application.exitCode, 1);
    assert.match(application.output(), /^[^\n]+\n\n[^\n]+\n$/);
    for (const text of [
      application.output(),
      fs.readFileSync(boxes, "utf8"),
      fs.readFileSync(path.join(home, "tmp/zyravik-crash.log"), "utf8"),
    ]) {
      assert.match(text.replace(/\n/g, ""), advice);
    }
  });
}

test("an account without a home is told so", async (t) => {
  const application = await startApplication(t, { environment: { HOME: "", PATH: "/nowhere" } });
  assert.equal(await application.exitCode, 1);
  assert.match(application.output(), /^Zyravik 无法启动 \/ Zyravik Cannot Start: .*HOME.*\n\n.*no home directory.*\n$/);
});

test("a data directory that cannot be made ends the start before any window", async (t) => {
  const application = await startApplication(t, {
    environment: { ZYRAVIK_DEV_STORE_DIR: "/dev/null/data", PATH: "/nowhere" },
  });
  assert.equal(await application.exitCode, 1);
  assert.match(
    application.output(),
    /^Zyravik 无法启动 \/ Zyravik Cannot Start: 数据目录不可写：\n\/dev\/null\/data\n\n.*ENOTDIR/,
  );
  assert.deepEqual(events(application), ["START pid=<id> ppid=<id>", "exit code=1"]);
});
