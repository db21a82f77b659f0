import assert from "node:assert/strict";
import test from "node:test";
import { createHome, startApplication } from "./support/browser.ts";
import { startDisplay } from "./support/display.ts";
import { startKeyRing } from "./support/key-ring.ts";

test("a locked key ring asks for its password once, and the window says what it waits for", async (t) => {
  const display = await startDisplay(t);
  const home = createHome(t);
  const keyRing = await startKeyRing(t, home, display);
  const { environment } = keyRing;
  const first = await startApplication(t, { display, home, environment });
  await (await first.mainPage()).getByText("新建连接").first().waitFor();
  first.process.kill();
  await first.exitCode;

  await keyRing.lock();
  const page = await (await startApplication(t, { display, home, environment })).mainPage();
  await page.getByText("系统正在另一个窗口中询问密钥环的密码").waitFor();
  keyRing.answer("cancel");
  await page.getByText("密钥环已锁定或没有响应").waitFor();
  assert.equal(keyRing.questions(), 1);

  await page.getByRole("button", { name: "解锁密钥环" }).click();
  keyRing.answer("password");
  await page.getByText("新建连接").first().waitFor();
  assert.equal(keyRing.questions(), 2);
});
