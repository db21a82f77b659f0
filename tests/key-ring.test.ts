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
  const start = async (expected: string) => {
    const application = await startApplication(t, { display, home, environment });
    const page = await application.mainPage();
    await page.getByText(expected).first().waitFor();
    const end = () => {
      application.process.kill();
      return application.exitCode;
    };
    return { page, end };
  };
  await (await start("新建连接")).end();

  await keyRing.lock();
  const question = "系统正在另一个窗口中询问密钥环的密码";
  const unanswered = await start(question);
  assert.equal(await unanswered.end(), 0, "the exit waits for no answer");
  await keyRing.answer("cancel"); // the system's window stays

  const { page } = await start(question);
  await keyRing.answer("cancel");
  await page.getByText("密钥环已锁定或没有响应").waitFor();
  assert.equal(keyRing.questions(), 2);

  await page.getByRole("button", { name: "解锁密钥环" }).click();
  await keyRing.answer("password");
  await page.getByText("新建连接").first().waitFor();
  assert.equal(keyRing.questions(), 3);
});
