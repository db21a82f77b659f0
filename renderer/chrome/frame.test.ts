import assert from "node:assert/strict";
import { test } from "node:test";
import { applyChanges } from "../../bridge/apply-changes.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import { waitForNotice } from "../../tests/support/notices.ts";
import { openPage } from "../../tests/support/page.ts";
import { StandInCore } from "../../tests/support/stand-in-core.ts";
import { openWorkbenchPage } from "../../tests/support/workbench-page.ts";

const themeOf = (page: Awaited<ReturnType<typeof openWorkbenchPage>>["page"]) =>
  page.evaluate(() => document.documentElement.dataset.theme);

test("the app menu shows a theme while the pointer rests on it, and keeps it only when pressed", async (t) => {
  const { page, core } = await openWorkbenchPage(t);
  await page.locator('[data-theme="light"] .tool-bar').waitFor();
  // Compared as a difference, so that saves made while the page opens don't count.
  const savedBefore = core.callsOf("store:save-settings").length;
  const entry = (name: string) => page.getByRole("menuitemcheckbox", { name, exact: true });

  await page.getByRole("button", { name: "菜单" }).click();
  await page.getByRole("menuitem", { name: "显示" }).click();
  await entry("暗色主题").hover();
  assert.equal(await themeOf(page), "dark");
  // This entry has no preview of its own, so the dark theme stays until the pointer leaves the
  // submenu.
  await entry("中窗口").hover();
  assert.equal(await themeOf(page), "dark");
  // Leaving the submenu ends the preview but keeps the submenu open, so the entry can still be
  // clicked below.
  await page.mouse.move(900, 300);
  assert.equal(await themeOf(page), "light");
  assert.equal(core.callsOf("store:save-settings").length, savedBefore);

  await entry("暗色主题").click();
  await page.locator('[data-theme="dark"] .tool-bar').waitFor();
  assert.equal(await page.getByRole("menu").count(), 0);
  assert.equal(core.settings.theme, "dark");
  assert.equal(core.settings.colorSchemeId, "default-light", "a background picture keeps the scheme");
});

test("the first click into a window in the background undoes nothing that another window has saved", async (t) => {
  const { page, core } = await openWorkbenchPage(t);
  await page.locator('[data-theme="light"] .tool-bar').waitFor();
  // Applies only the difference between the two settings to those stored now, so that a language
  // saved elsewhere in the meantime survives.
  core.handlers["store:save-settings"] = (after: AppSettings, before: AppSettings) => {
    core.settings = applyChanges(before, after, core.settings) as AppSettings;
  };
  // Plays the other window's save; this page still holds the former language.
  core.settings = { ...core.settings, language: "en-US" };
  // The click focuses the window, which then reads the settings again, and it saves the new theme before they arrive.
  const answer = Promise.withResolvers<void>();
  core.handlers["store:get-settings"] = async () => {
    // Taken before the wait, so the answer that arrives late has the new language but still the
    // light theme. The page must not fall back to it.
    const { settings } = core;
    await answer.promise;
    return settings;
  };
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByRole("button", { name: "切换到暗色主题" }).click();
  await page.locator('[data-theme="dark"] .tool-bar').waitFor();
  answer.resolve();
  // The English name shows that the late answer has been taken in. Checking earlier could pass
  // before it had any effect.
  await page.getByRole("button", { name: "New tab", exact: true }).waitFor();
  assert.deepEqual([core.settings.language, core.settings.theme, await themeOf(page)], ["en-US", "dark", "dark"]);
});

test("the app menu is worked by keyboard alone and gives the focus back", async (t) => {
  const { page } = await openWorkbenchPage(t);
  const trigger = page.getByRole("button", { name: "菜单" });
  const focused = (name: string) =>
    page.locator('[role^="menuitem"]', { hasText: name }).and(page.locator(":focus")).waitFor();
  await trigger.focus();
  await page.keyboard.press("Enter");
  await page.getByRole("menu").waitFor();
  // From the first entry around to the last, and on upwards.
  for (const name of ["退出", "关于", "提交反馈", "设置", "显示"]) {
    await page.keyboard.press("ArrowUp");
    await focused(name);
  }
  await page.keyboard.press("ArrowRight");
  await focused("亮色主题");
  // Going up from the first entry wraps within the submenu, to its last one, and doesn't get out
  // into the main menu.
  await page.keyboard.press("ArrowUp");
  await focused("文件管理");
  // The first Escape only leaves the submenu and focuses its host; the second closes the menu.
  await page.keyboard.press("Escape");
  await focused("显示");
  await page.keyboard.press("Escape");
  await trigger.and(page.locator(":focus")).waitFor();
  assert.equal(await page.getByRole("menu").count(), 0);
});

test("a theme that cannot be saved is taken back, and the reason told", async (t) => {
  const core = new StandInCore();
  core.handlers["store:save-settings"] = () => {
    throw new Error("settings.json 只读");
  };
  const { page } = await openWorkbenchPage(t, { core });
  await page.locator('[data-theme="light"] .tool-bar').waitFor();
  await page.getByRole("button", { name: "切换到暗色主题" }).click();
  await waitForNotice(page, "保存主题失败: settings.json 只读");
  assert.equal(await themeOf(page), "light");
  // The button offers the dark theme again and can be pressed, so the failed switch has left
  // nothing locked.
  assert.equal(await page.getByRole("button", { name: "切换到暗色主题" }).isEnabled(), true);
});

test("a session's clock counts on, and an old latency is not shown as current", async (t) => {
  const page = await openPage(t, "renderer/gallery/index.html", {
    query: "?theme=light",
    // The page's clock stands still at 1000 ms, so time passes only when the test moves it.
    prepare: async (opened) => {
      await opened.clock.install({ time: 0 });
      await opened.clock.pauseAt(1000);
    },
  });
  const bar = page.locator(".status-bar");
  await bar.getByText("已连接 0:00").waitFor();
  await bar.getByText("13ms").waitFor();
  await page.clock.runFor(11_000);
  await bar.getByText("已连接 0:11").waitFor();
  await bar.getByText("--").waitFor();
  // 59:49 on top of the 11 seconds makes exactly one hour. A timer fires at most once during the
  // jump, so a clock that merely counted its ticks would fall behind.
  await page.clock.fastForward("59:49");
  await bar.getByText("已连接 1:00:00").waitFor();
});

test("a view that fails takes only its section along, until it is built again", async (t) => {
  const page = await openPage(t, "renderer/gallery/index.html", { query: "?theme=light" });
  await page.getByRole("button", { name: "Break" }).click();
  const failure = page.getByRole("alert").filter({ hasText: "终端 遇到错误" });
  await failure.getByText("没有可显示的数据").waitFor();
  await failure.getByRole("button", { name: "重试" }).click();
  // The button belongs to the view that failed, so its return shows that the section was built
  // again.
  await page.getByRole("button", { name: "Break" }).waitFor();
});
