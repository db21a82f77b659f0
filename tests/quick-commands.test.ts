/*
 * Works in the window like a user connected to a test server: makes a quick command, runs it,
 * types on the command line, renames the command and quits at once. A second application then
 * starts on the same home and has to show the new name. The first must have exited by then,
 * because the test is about what it left on the disk.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { createHome, startApplication } from "./support/browser.ts";
import { startSshServer } from "./support/ssh-server.ts";
import { waitUntil } from "./support/wait.ts";

test("a quick command runs in a real shell, and is there again after a quit right after the last change", async (t) => {
  const server = await startSshServer(t);
  const home = createHome(t);
  const first = await startApplication(t, { home });
  const page = await first.mainPage();
  await page.getByText("新建连接").first().waitFor();
  await page.evaluate((saved) => window.zyravik.store.saveConnection(saved), server.connection({ name: "shop" }));
  await page.getByRole("button", { name: "新建标签" }).click();
  await page.getByRole("button", { name: "连接 shop" }).click();
  await page.locator(".xterm-rows:visible").getByText("tester$").waitFor();

  await page.getByRole("button", { name: "命令", exact: true }).click();
  await page.getByRole("button", { name: "添加分组" }).click();
  await page.keyboard.type("日常");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "添加命令" }).click();
  await page.getByRole("textbox", { name: "名称" }).fill("谁在哪");
  await page
    .getByRole("textbox", { name: "命令内容" })
    .fill("for part in a b; do\n  echo $part-$port-$((6 * 7))\ndone");
  await page.getByRole("button", { name: "添加", exact: true }).click();
  await page.getByRole("button", { name: "快捷命令：谁在哪" }).click();
  // The echoed command still shows $((6 * 7)) unsolved. The exact line, b-2222-42 for a port 2222,
  // appears when the loop has reached its second pass.
  const { port } = server.connection();
  await page.locator(".xterm-rows:visible").getByText(`b-${port}-42`, { exact: true }).waitFor();

  const commandLine = page.locator(".command-bar__field");
  // The typed line contains Key%s, so Key: is visible once the shell has run printf, and by then
  // its echo is off. HIDDEN in capitals shows that read got the answer.
  await commandLine.fill("stty -echo; printf 'Key%s' :; read key; stty echo; echo $key | tr a-z A-Z");
  await commandLine.press("Enter");
  await page.locator(".xterm-rows:visible").getByText("Key:").waitFor();
  await commandLine.fill("hidden");
  await commandLine.press("Enter");
  await page.locator(".xterm-rows:visible").getByText("HIDDEN").waitFor();
  await commandLine.fill("uptime");
  await commandLine.press("Enter");
  const history = () => page.evaluate(() => window.zyravik.store.getCommandHistory());
  // uptime is entered after the hidden answer. Once it is stored, the missing answer was left out
  // and is not merely late.
  await waitUntil(async () => (await history()).at(-1)?.cmd === "uptime");
  assert.deepEqual(
    (await history()).map(({ cmd }) => cmd.split(" ")[0]),
    ["for", "stty", "uptime"],
  );

  await page.getByRole("tab", { name: "shop" }).getByRole("button", { name: "关闭标签" }).click();
  await page.getByRole("button", { name: "快捷命令：谁在哪" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "重命名" }).click();
  await page.keyboard.type("端口");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "快捷命令：端口" }).waitFor();
  void page.evaluate(() => window.zyravik.window.requestAppQuit()).catch(() => {}); // the page goes with it
  // Nothing has waited for the new name to be stored, so the quit itself must not lose it.
  assert.equal(await first.exitCode, 0);

  const again = await (await startApplication(t, { home })).mainPage();
  await again.getByRole("button", { name: "命令", exact: true }).click();
  await again.getByRole("button", { name: "快捷命令：端口" }).waitFor();
});
