import assert from "node:assert/strict";
import { existsSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import test from "node:test";
import type { MessageBoxOptions } from "../../desktop/types.ts";
import { createHome } from "../../tests/support/browser.ts";
import { createConfigSnapshot, warnOfMissingConfiguration } from "./snapshots.ts";
import { guardUpdateInProgress } from "./start-guard.ts";
import { stateFilesIn } from "./state-files.ts";

/** No process has it. */
const KILLED = 2 ** 30;

for (const [ageS, hasFailed, mayStart, text, language = "zh-CN", installerPid = process.pid] of [
  [119, false, false, /^正在安装更新，请稍候/],
  [118, false, false, /^The update is being installed/, "en-US"],
  [121, false, true, /约 2 分钟前/],
  [150, false, true, /约 3 分钟前/],
  [1, true, true, /^$/],
  [5, false, true, /约 1 分钟前/, "zh-CN", KILLED],
] as const) {
  const installer = installerPid === KILLED ? "was killed" : `has ${hasFailed ? "" : "not "}failed`;
  test(`a start ${ageS} s after the heartbeat of an installer that ${installer}`, (t) => {
    t.mock.timers.enable({ apis: ["Date"], now: 1_000_000 });
    const dataDir = createHome(t);
    const { inProgressPath, failurePath } = stateFilesIn(dataDir);
    writeFileSync(path.join(dataDir, "settings.json"), JSON.stringify({ language }));
    writeFileSync(
      inProgressPath,
      JSON.stringify({ startedAt: 0, heartbeatAt: Date.now() - ageS * 1000, installerPid }),
    );
    if (hasFailed) writeFileSync(failurePath, JSON.stringify({ reason: "", at: 0 }));
    const { box, ...verdict } = guardUpdateInProgress(dataDir);
    assert.deepEqual([verdict.mayStart, existsSync(inProgressPath)], [mayStart, !mayStart]);
    assert.match(box ? box.message + box.detail : "", text);
  });
}

test("two snapshots are kept, and files missing since the newest are reported once", async (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: 998 });
  const dataDir = createHome(t);
  const boxes: MessageBoxOptions[] = [];
  const start = () => warnOfMissingConfiguration(dataDir, { showMessageBox: async (box) => boxes.push(box) });
  for (const name of ["credential-vault.json", "settings.json", "connections.json"]) {
    writeFileSync(path.join(dataDir, name), name);
    await createConfigSnapshot(dataDir);
    t.mock.timers.tick(1);
  }
  assert.deepEqual(readdirSync(path.join(dataDir, ".update-safety")).sort(), ["1000", "999"]);
  await start();
  for (const name of ["credential-vault.json", "connections.json"]) rmSync(path.join(dataDir, name));
  await start();
  await start();
  assert.deepEqual(
    boxes.map(({ message }) => message),
    ["检测到 2 个配置文件缺失"],
  );
  assert.match(boxes[0]?.detail ?? "", /^缺少：connections.json、credential-vault.json\n\n.*\n.*1000\n/);
});
