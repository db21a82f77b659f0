import assert from "node:assert/strict";
import test from "node:test";
import { StandInCore } from "../../../tests/support/stand-in-core.ts";
import { waitUntil } from "../../../tests/support/wait.ts";
import { openWorkbenchPage } from "../../../tests/support/workbench-page.ts";

/** A core whose vault is locked. */
function lockedCore(vault: Partial<StandInCore["vault"]>): StandInCore {
  const core = new StandInCore();
  // The test's own fields come last and win over the defaults, even over unlocked.
  core.vault = { ...core.vault, unlocked: false, ...vault };
  return core;
}

test("nothing of the workbench is in the page until the right credential password is typed", async (t) => {
  const core = lockedCore({ portableRecoveryAvailable: true });
  core.handlers["vault:unlock"] = (password: string) => {
    // The spaces belong to the password, so this fails if the page trims what was typed.
    if (password !== " correct ") throw new Error("凭据密码错误或凭据库已损坏");
    core.vault.unlocked = true;
  };
  const { page } = await openWorkbenchPage(t, { core, query: "?child=1" });
  const field = page.getByLabel("凭据密码");
  await field.waitFor();
  assert.equal(await page.locator(".workbench").count(), 0);
  // An empty page is not enough: no settings may be requested behind the gate either.
  assert.deepEqual(core.callsOf("store:get-settings"), []);
  // A hidden window is shown for the question.
  await waitUntil(() => core.callsOf("system:renderer-ready").length === 1);

  // Typed without a click, so the field must have the focus already. Seven characters are one too
  // few, and the page refuses them without asking the core.
  await page.keyboard.type("1234567");
  await page.keyboard.press("Enter");
  await page.getByText("凭据密码至少需要 8 个字符").waitFor();
  assert.deepEqual(core.callsOf("vault:unlock"), []);

  // Eight characters pass the page's own check, so this refusal comes from the core.
  await field.fill("12345678");
  await page.getByRole("button", { name: "解锁" }).click();
  await page.getByText("凭据密码错误或凭据库已损坏").waitFor();
  assert.equal(await field.inputValue(), "12345678");

  await field.fill(" correct ");
  await page.keyboard.press("Enter");
  await page.locator(".workbench").waitFor();
});

test("a key ring that stays locked can be unlocked later, and the vault is reset only after a second question", async (t) => {
  const core = lockedCore({ keyRing: "locked" });
  // Returns the status too, since the page takes it over from this call's answer.
  core.handlers["vault:open-key-ring"] = () => {
    core.vault = { ...core.vault, unlocked: true, keyRing: "open" };
    return core.vault;
  };
  const { page } = await openWorkbenchPage(t, { core });
  const openKeyRing = page.getByRole("button", { name: "解锁密钥环" });
  await openKeyRing.and(page.locator(":focus")).waitFor();
  await page.getByRole("button", { name: "重置凭据库" }).click();
  await page.getByText("服务器密码和内置私钥需要重新输入").waitFor();
  await page.getByRole("button", { name: "取消" }).click();
  await openKeyRing.click();
  await page.locator(".workbench").waitFor();
  // The first press on reset, cancelled afterwards, must not have reached the core.
  assert.deepEqual(core.callsOf("vault:reset-unrecoverable"), []);
});

test("while the key ring asks for its password, the credential password opens the vault as well", async (t) => {
  const core = lockedCore({ keyRing: "asking", portableRecoveryAvailable: true });
  // Never settles, so the key ring keeps asking while the password is used.
  core.handlers["vault:open-key-ring"] = () => new Promise(() => {});
  core.handlers["vault:unlock"] = () => {
    core.vault.unlocked = true;
  };
  const { page } = await openWorkbenchPage(t, { core });
  await page.getByText("系统正在另一个窗口中询问密钥环的密码").waitFor();
  await page.getByLabel("凭据密码").fill("long enough");
  await page.keyboard.press("Enter");
  await page.locator(".workbench").waitFor();
});

test("where the system keeps no secrets, a first credential password makes the vault", async (t) => {
  const core = lockedCore({ configured: false, keyRing: "locked" });
  // This failure, with the key ring locked, is what brings up the setup screen.
  core.handlers["vault:setup-auto"] = () => {
    throw new Error("当前系统无法使用安全自动登录");
  };
  core.handlers["vault:setup"] = () => {
    core.vault = { ...core.vault, configured: true, unlocked: true };
  };
  const { page } = await openWorkbenchPage(t, { core });
  await page.getByText("当前系统无法使用安全自动登录").waitFor();
  await page.getByLabel("凭据密码", { exact: true }).fill("long enough");
  // Differs in the last letter only and is long enough, so the comparison has to catch it.
  await page.getByLabel("再次输入").fill("long enougj");
  await page.keyboard.press("Enter");
  await page.getByText("两次输入的密码不一致").waitFor();
  await page.getByLabel("再次输入").fill("long enough");
  await page.keyboard.press("Enter");
  await page.locator(".workbench").waitFor();
  // A single call with one password: the attempt that differed stayed in the page.
  assert.deepEqual(core.callsOf("vault:setup"), [["long enough"]]);
});
