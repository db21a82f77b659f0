import assert from "node:assert/strict";
import test from "node:test";
import { waitForNotice } from "../../tests/support/notices.ts";
import { StandInCore } from "../../tests/support/stand-in-core.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { openWorkbenchPage } from "../../tests/support/workbench-page.ts";

test("a start tells what is new and what failed, and feedback keeps its text until it is accepted", async (t) => {
  const core = new StandInCore();
  core.settings.lastSeenVersion = "0.0.1";
  const answers = [
    { ok: false, error: "HTTP 503" },
    { ok: true, id: "A7" },
  ];
  Object.assign(core.handlers, {
    "updater:get-service": () => ({ hasUpdateService: false, hasFeedbackService: true, website: "" }),
    "updater:get-failure": () => ({ reason: "ENOSPC", at: 1, rolledBack: true, targetVersion: "2.0.0" }),
    "updater:clear-failure": () => {},
    "feedback:submit": () => answers.shift(),
  });
  const { page } = await openWorkbenchPage(t, { core });
  await waitForNotice(page, "上次更新到 v2.0.0 失败：磁盘空间不足。已回滚");
  await page.getByRole("dialog", { name: "更新说明 · 0.1.0" }).getByRole("button", { name: "知道了" }).click();
  await waitUntil(() => core.settings.lastSeenVersion === "0.1.0");

  await page.getByRole("button", { name: "菜单" }).click();
  await page.getByRole("menuitem", { name: /反馈|建议/ }).click();
  await page.getByLabel("内容").fill(" four \n");
  await page.getByText("4/2000").waitFor();
  assert.ok(await page.getByRole("button", { name: "提交", exact: true }).isDisabled());
  await page.getByLabel("内容").fill("\n five! ");
  await page.getByLabel("联系方式").fill("  ");
  for (const line of ["提交失败：HTTP 503", "（编号 A7）"]) {
    await page.keyboard.press("Enter");
    await page.getByRole("status").getByText(line).waitFor();
  }
  assert.deepEqual(core.callsOf("feedback:submit")[1], [{ category: "suggestion", content: "five!", contact: "" }]);
});
