import assert from "node:assert/strict";
import { truncateSync, utimesSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import { openBridgedPage } from "../../tests/support/bridged-page.ts";
import { createHome } from "../../tests/support/browser.ts";
import { confirmStoreDir } from "../utils/data-directory.ts";
import { cleanupBeforeQuit } from "../utils/stop-at-quit.ts";
import { appendSessionLog, logDir, logPath } from "./session-log.ts";
import { registerSessionLogIpcHandlers } from "./session-log-handlers.ts";

test("a window lists, reads and deletes logs, and reaches no other file", async (t) => {
  confirmStoreDir({ dir: createHome(t), source: "portable" });
  registerSessionLogIpcHandlers();
  const { sessionLog } = openBridgedPage().zyravik;
  assert.deepEqual(await sessionLog.list(), []);
  void Promise.all([appendSessionLog("a", "你"), appendSessionLog("a", "好"), appendSessionLog("b", "older")]);
  await cleanupBeforeQuit(); // A quit waits for the last output.
  utimesSync(logPath("b"), 1, 1);
  for (const name of ["notes.txt", "../secret.log"]) writeFileSync(path.join(logDir(), name), "");
  assert.deepEqual(
    (await sessionLog.list()).map(({ id, size }) => `${id} ${size}`),
    ["a 6", "b 5"],
  );
  assert.equal(await sessionLog.read("a"), "你好");

  for (const id of ["../secret", "", "a".repeat(257)]) {
    await assert.rejects(sessionLog.read(id), /Invalid session log id/);
    await assert.rejects(sessionLog.delete(id), /Invalid session log id/);
  }
  truncateSync(logPath("b"), 16 * 1024 * 1024 + 1);
  await assert.rejects(sessionLog.read("b"), /读取日志失败: 日志超过 16 MB，请在日志目录中查看/);
  await sessionLog.delete("b");
  await assert.rejects(sessionLog.delete("b"), /删除日志失败: ENOENT/);
});
