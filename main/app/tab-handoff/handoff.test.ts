import assert from "node:assert/strict";
import { after, type TestContext, test } from "node:test";
import type { TabState } from "../../../bridge/records/windows.ts";
import { type Desktop, PAGE_ORIGIN, type WindowOptions } from "../../../desktop/types.ts";
import { startSshCore, type TerminalPage } from "../../../tests/support/ssh-core.ts";
import { startSshServer } from "../../../tests/support/ssh-server.ts";
import { waitUntil } from "../../../tests/support/wait.ts";

const core = await startSshCore({ after });
const { registerTabHandoffHandlers } = await import("./handoff-handlers.ts");
const { registerPageReloadHandlers } = await import("./page-reload.ts");
(await import("../../documents/document-handlers.ts")).registerDocumentIpcHandlers();

const SCREEN = { x: 0, y: 0, width: 1920, height: 1040 };
const STATE: TabState = {
  title: "shop",
  connectionId: "",
  host: "",
  terminalBuffer: "tester$ ",
  workingDirectory: { cwd: "/srv" },
  commandHistory: [],
};
const COUNT = 200_000;

const SECOND_SCREEN = { ...SCREEN, x: 1920 };
const displays = [SCREEN, SECOND_SCREEN].map((area) => ({ bounds: area, workArea: area, scale: 1 }));
const desktop = { displays: async () => displays } as Desktop;
registerTabHandoffHandlers(desktop);
registerPageReloadHandlers();

/**
 * Opens a window with a session. When it is asked for the tab's state, the shell first prints more than the core holds
 * back.
 */
async function openSource(t: TestContext) {
  const page = core.openPage(t, `?wid=${crypto.randomUUID()}`);
  Object.assign(page.bridged.state, { bounds: async () => ({ x: 100, y: 50 }) });
  const session = await page.connect((await startSshServer(t)).connection());
  await session.shows("tester$ ");
  const { system } = page.zyravik;
  const consumed: string[] = [];
  system.onExternalTabConsumed(({ sourceTabId }) => consumed.push(sourceTabId));
  const stopAnswering = system.onTabStateRequested(async (handoffId) => {
    session.type(`seq 1 ${COUNT}; echo done\n`);
    await page.zyravik.sftp.sendTextPart("text", "a long text");
    await system.sendTabState(handoffId, { success: true, state: { ...STATE, longTextIds: [["document", "text"]] } });
  });
  const sourceWindowId = new URL(page.bridged.state.url).searchParams.get("wid") ?? "";
  const tab = { kind: "session", sourceWindowId, sourceTabId: "tab", sessionId: session.id } as const;
  return { page, session, consumed, tab, stopAnswering };
}

/** Moves the tab to a new window, and waits until that window has its address. */
async function detach(t: TestContext, { page, tab }: Awaited<ReturnType<typeof openSource>>, place = { x: 0, y: 0 }) {
  const child = core.openPage(t, "", { isAttached: false });
  const { state } = child.bridged;
  const loaded = Promise.withResolvers<void>();
  const load = async (path: string) => {
    state.url = PAGE_ORIGIN + path;
    loaded.resolve();
  };
  Object.assign(state, { load, destroy: child.bridged.close });
  let options: WindowOptions | undefined;
  desktop.createWindow = async (given) => {
    options = given;
    return child.bridged.window;
  };
  const result = page.zyravik.system.openNewWindow({ ...tab, ...STATE, ...place });
  await loaded.promise;
  return { child, result, options, handoffId: new URL(state.url).searchParams.get("handoff") ?? "" };
}

async function assertHasAllOutput(page: TerminalPage, sessionId: string): Promise<void> {
  const session = page.session(sessionId);
  await session.shows("\r\ndone\r\n");
  assert.equal(session.output.match(/(?<=[\r\n])\d+(?=\r\n)/g)?.length, COUNT);
  session.type("echo $((123 * 457))\n");
  await session.shows("56211");
}

test("only the new window can claim a detached session, once, and it gets what was printed on the way", async (t) => {
  const source = await openSource(t);
  const { sessionId } = source.tab;
  const { child, result, options, handoffId } = await detach(t, source);
  assert.deepEqual(options?.position, { x: 190, y: 140 });
  const stranger = core.openPage(t, `?sid=${sessionId}`);
  await assert.rejects(stranger.zyravik.ssh.reattach(sessionId), /cannot be claimed by this window/);
  stranger.zyravik.system.rendererReady({ handoffId, success: false });

  assert.equal(await child.zyravik.ssh.reattach(sessionId), "connected");
  await assert.rejects(stranger.zyravik.system.fetchReattachData(sessionId), /not owned by this window/);
  const { terminalBuffer, longTexts } = (await child.zyravik.system.fetchReattachData(sessionId)) ?? {};
  assert.deepEqual([terminalBuffer, longTexts], [STATE.terminalBuffer, [["document", "a long text"]]]);
  assert.deepEqual(source.consumed, []);
  child.zyravik.system.rendererReady({ handoffId });
  assert.deepEqual(await result, { success: true, sessionId });
  assert.deepEqual(source.consumed, ["tab"]);
  // If the new window crashes now, its next page gets what came with the tab.
  const kept = await child.zyravik.system.fetchKeptTab(sessionId);
  assert.deepEqual([kept.workingDirectory, kept.isTerminalWhole], [STATE.workingDirectory, false]);
  source.page.bridged.close();
  await assertHasAllOutput(child, sessionId);
  assert.doesNotMatch(source.session.output, /seq/);

  const sourceWindowId = new URL(child.bridged.state.url).searchParams.get("wid") ?? "";
  child.zyravik.system.onTabStateRequested((id) =>
    child.zyravik.system.sendTabState(id, { success: true, state: STATE }),
  );
  const answer = await stranger.zyravik.system.consumeExternalTab({ ...source.tab, sourceWindowId });
  assert.ok(answer.success);
  stranger.zyravik.system.rendererReady({ handoffId: answer.handoffId });
  await assert.rejects(child.zyravik.ssh.reattach(sessionId), /cannot be claimed by this window/);
});

test("the window of a tab that is released on another screen opens there", async (t) => {
  const { child, result, options } = await detach(t, await openSource(t), { x: 1930, y: 1000 });
  assert.equal(options?.position?.x, 1930);
  assert.equal(options.position.y, SCREEN.height - options.height);
  child.bridged.close();
  await result;
});

const FAILURES: [name: string, fail: (child: TerminalPage, handoffId: string) => void, error: RegExp][] = [
  [
    "reports a failure",
    ({ zyravik }, handoffId) => zyravik.system.rendererReady({ handoffId, success: false }),
    /failed to restore/,
  ],
  ["is closed", ({ bridged }) => bridged.close(), /在显示标签前已关闭/],
  ["crashes", ({ bridged }) => bridged.emit("crashed"), /在显示标签前已关闭/],
];
for (const [name, fail, error] of FAILURES) {
  test(`the tab stays, with all its output, when the new window ${name} after its claim`, async (t) => {
    const source = await openSource(t);
    const { child, result, handoffId } = await detach(t, source);
    await child.zyravik.ssh.reattach(source.session.id);
    fail(child, handoffId);
    const outcome = await result;
    assert.match(outcome.success ? "" : outcome.error, error);
    await assertHasAllOutput(source.page, source.session.id);
    assert.ok(child.bridged.state.isDestroyed);
    assert.deepEqual(source.consumed, []);
  });
}

test("a new window that never reports is destroyed after 20 s, and the source learns what happened meanwhile", async (t) => {
  const source = await openSource(t);
  const timers = t.mock.method(globalThis, "setTimeout");
  const { child, result } = await detach(t, source);
  await child.zyravik.ssh.reattach(source.session.id);
  await child.zyravik.ssh.disconnect(source.session.id);
  const limit = () => timers.mock.calls.findLast(({ arguments: [, delayMs] }) => delayMs === 20_000);
  const former = limit();
  child.bridged.emit("fileRequested");
  assert.notEqual(limit(), former, "it counts only while nothing moves");
  limit()?.arguments[0]?.();
  assert.deepEqual(await result, { success: false, error: "新窗口没能在 20 秒内就绪，请重试（多次失败可重启应用）" });
  await source.session.waitForEvent("closed");
  await waitUntil(() => child.bridged.state.isDestroyed);
});

test("a tab is not taken over when its state cannot be sent, or its window is gone", async (t) => {
  const source = await openSource(t);
  const { system } = source.page.zyravik;
  const target = core.openPage(t).zyravik.system;
  source.stopAnswering();
  system.onTabStateRequested((handoffId) => {
    source.session.type(`seq 1 ${COUNT}; echo done\n`);
    return system.sendTabState(handoffId, { success: false, error: "too large" });
  });
  await assert.rejects(target.consumeExternalTab(source.tab), /too large/);
  await assertHasAllOutput(source.page, source.session.id);
  await assert.rejects(target.consumeExternalTab({ ...source.tab, sessionId: "other" }), /not owned by this window/);
  source.page.bridged.close();
  assert.deepEqual(await target.consumeExternalTab(source.tab), { success: false });
});

test("a question about a host key that is still open is asked again in the window that takes the tab", async (t) => {
  const source = core.openPage(t, "?wid=asked");
  const { ssh, system } = source.zyravik;
  const sessionId = await ssh.connect((await startSshServer(t)).connection({ knownHosts: [] }));
  await source.session(sessionId).waitForEvent("host key");
  system.onTabStateRequested((handoffId) => system.sendTabState(handoffId, { success: true, state: STATE }));

  const target = core.openPage(t);
  const tab = { kind: "session", sourceWindowId: "asked", sourceTabId: "tab", sessionId } as const;
  const answer = await target.zyravik.system.consumeExternalTab(tab);
  assert.ok(answer.success);
  target.zyravik.system.rendererReady({ handoffId: answer.handoffId });
  await target.session(sessionId).waitForEvent("host key");
  target.zyravik.ssh.respondHostKey(sessionId, true);
  await target.session(sessionId).waitForEvent("connected");
});
