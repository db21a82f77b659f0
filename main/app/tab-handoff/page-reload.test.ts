import assert from "node:assert/strict";
import { after, test } from "node:test";
import type { TabState } from "../../../bridge/records/windows.ts";
import { startSshCore } from "../../../tests/support/ssh-core.ts";
import { startSshServer } from "../../../tests/support/ssh-server.ts";

const core = await startSshCore({ after });
const { registerPageReloadHandlers } = await import("./page-reload.ts");
registerPageReloadHandlers();
(await import("../../documents/document-handlers.ts")).registerDocumentIpcHandlers();

const COUNT = 30_000;
const STATE: TabState = {
  title: "shop",
  connectionId: "",
  host: "",
  terminalBuffer: "the whole terminal",
  workingDirectory: { cwd: "/srv" },
  commandHistory: [],
};

const countsIn = (text: string) => Array.from(text.matchAll(/(?<=^|[\r\n])\d+(?=\r\n)/g), Number);

for (const isPlanned of [true, false]) {
  test(`a page gets each line once after ${isPlanned ? "a planned reload" : "a crash"} in a flood`, async (t) => {
    const page = core.openPage(t);
    const session = await page.connect((await startSshServer(t)).connection());
    const { system, ssh } = page.zyravik;
    await session.shows("tester$ ");
    session.type(`seq 1 ${COUNT}; echo done; exit\n`);
    await session.shows("\n500\r\n");

    const pieces = page.piecesOf(session.id);
    if (isPlanned) {
      await system.holdSessions();
      await system.keepTab(session.id, { ...STATE, terminalBuffer: pieces.join("") });
    }
    page.bridged.emit("documentGone");
    const kept = await system.fetchKeptTab(session.id);
    assert.equal(kept.isTerminalWhole, isPlanned);
    // The next page knows only this.
    pieces.splice(0, pieces.length, kept.terminalBuffer);
    await ssh.reattach(session.id);
    await session.waitForEvent("closed");
    const counts = countsIn(session.output);
    assert.deepEqual(
      counts,
      Array.from({ length: counts.length }, (_, index) => COUNT - counts.length + index + 1),
    );
    assert.ok(session.output.includes("\r\ndone\r\n"));
  });
}

test("after a crash a page gets the last copy of what only the former one knew", async (t) => {
  const page = core.openPage(t);
  const session = await page.connect((await startSshServer(t)).connection());
  const { system, ssh, sftp } = page.zyravik;
  await session.shows("tester$ ");
  ssh.resize(session.id, 90, 30);
  await sftp.sendTextPart("text", "a long ");
  await sftp.sendTextPart("text", "text");
  const state: TabState = { ...STATE, longTextIds: [["document", "text"]] };
  await system.keepTab(session.id, state);
  await assert.rejects(system.keepTab(session.id, state), /has not arrived/);
  // The page was not reloaded after all, and its terminal continues.
  await ssh.reattach(session.id);
  const { terminalBuffer, terminalSize, workingDirectory, longTexts } = await system.fetchKeptTab(session.id);
  assert.deepEqual(longTexts, [["document", "a long text"]]);
  assert.match(terminalBuffer, /tester\$ $/);
  assert.deepEqual(
    { terminalSize, workingDirectory },
    { terminalSize: { cols: 90, rows: 30 }, workingDirectory: STATE.workingDirectory },
  );
  await assert.rejects(core.openPage(t).zyravik.system.fetchKeptTab(session.id), /not owned by this window/);
});
