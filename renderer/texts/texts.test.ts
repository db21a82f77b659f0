import assert from "node:assert/strict";
import { test } from "node:test";
import { compareLanguages, findUnknownKeys } from "../../scripts/check-texts.ts";
import { checkSentences } from "../../scripts/core-sentences.ts";
import { currentLanguage, hasText, onLanguageChanged, splitAtEmphasis, switchLanguage, t } from "./index.ts";

test("a switch changes every lookup, and the latest choice wins", async () => {
  const heard: string[] = [];
  const stop = onLanguageChanged((language) => heard.push(language));
  const question = () => t("app.busyTasks", { tasks: t("app.sshSessions", { count: 2 }), action: t("app.exitAction") });
  assert.equal(question(), "当前有 2 个 SSH 会话。退出应用将中断这些任务，确定继续吗？");

  // English is still loading when the user returns to Chinese.
  await Promise.all([switchLanguage("en-US"), switchLanguage("zh-CN")]);
  assert.equal(currentLanguage(), "zh-CN");

  await switchLanguage("en-US");
  assert.equal(question(), "You have 2 SSH sessions. Quitting the app will interrupt them. Continue?");
  stop();
  await switchLanguage("zh-CN");
  // One that is in force already is no change.
  assert.deepEqual(heard, ["en-US"]);
});

test("English counts one thing in the singular, and leaves the values alone", async (context) => {
  await switchLanguage("en-US");
  context.after(() => switchLanguage("zh-CN"));
  assert.equal(t("connectionManager.summary", { folders: 21, connections: 1 }), "21 groups, 1 connection");
  assert.equal(t("app.sshSessions", { count: 1 }), "1 SSH session");
  assert.equal(t("sftp.confirmDeleteItems", { count: 2 }), "Delete 2 selected files/folders?");
  const transfers = "This session has 1 active transfer. Closing the tab will interrupt it. Close anyway?";
  assert.equal(t("tabClose.transferWarning", { count: 1 }), transfers);
  const names = "1 sessions {{num}} $&";
  assert.equal(t("connectionTree.disconnectFailed", { num: 1, names }), `Failed to disconnect 1 session: ${names}`);
});

test("values are shown as they are, whatever they hold", () => {
  const name = "<strong>$t(app.newTab)</strong> & {{name}} $&";
  assert.equal(t("quickCmdExt.groupAria", { name }), `快捷命令分组：${name}`);
  assert.deepEqual(splitAtEmphasis("connectionTree.deleteFolderMessage", { name }), [
    '确定将文件夹"',
    name,
    '"及其子项移入回收站？',
  ]);
});

test("a key put together from an outside word is known or not", () => {
  assert.ok(hasText("monitor.channelUnavailable.shell-closed"));
  for (const key of ["monitor.channelUnavailable.on-fire", "monitor.channelUnavailable", "monitor.constructor", ""]) {
    assert.ok(!hasText(key), key);
  }
});

test("the check finds what differs between the languages, and keys without a text", () => {
  const chinese = { app: { quit: "退出", tasks: "{{count}} 个任务", deep: { only: "仅中文" } } };
  const english = { app: { quit: "Quit", tasks: "{{number}} tasks", extra: "Only English" } };
  assert.deepEqual(compareLanguages(chinese, english), [
    "app.tasks takes {count} in Chinese and {number} in English",
    "app.deep.only has no English text",
    "app.extra has no Chinese text",
  ]);
  const source = `t("app.quit"); label: "app.quits"; t(\`app.deep.\${which}\`); t(\`app.deeper.\${which}\`); "app.json"`;
  assert.deepEqual(findUnknownKeys(source, chinese), ["app.quits", `app.deeper.\${which}`]);
});

test("the check finds what the core says without English, and Chinese that is thrown in another way", () => {
  const source = `
    throw coreFailure(isFile ? "无法读取: {}" : "已取消", { values: [path] });
    throw coreFailure(text);
    throw new Error(\`无法读取: \${path}\`);
    const result = { error: "超时" };
  `;
  assert.deepEqual(checkSentences(source, { "无法读取: {}": "Cannot read", 已取消: "Cancelled" }, new Set()), [
    '"无法读取: {}" has other values in English',
    "coreFailure needs its sentence written out",
    '"无法读取: {}" must be thrown by coreFailure',
    '"超时" has no English',
  ]);
});
