/*
 * Exchanges requests, one-way messages and events between bridged pages and the core handlers
 * registered below, and checks what arrives on either side. The handlers are registered once,
 * while the module loads, because a second registration for the same channel throws. The tests
 * therefore share them, along with the list `written`. A test that needs a session first makes its
 * page the owner through `sessionAccess.transfer`; otherwise the ownership check refuses the call
 * before the handler runs.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { CATALOGUE, IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { errorOfKind, kindOf } from "../../bridge/error-kinds.ts";
import { openBridgedPage } from "../../tests/support/bridged-page.ts";
import { standIn } from "../../tests/support/stand-in-programs.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { sessionAccess, transferAccess } from "./access.ts";
import { assertEveryChannelHandled, registerHandle, registerOn } from "./frame.ts";
import { openExternalIfAllowed } from "./own-page.ts";
import { pageCaughtUp, sendToPage } from "./pages.ts";

/**
 * Entries from earlier tests stay here, so assertions look at the last entry or at a session's
 * prefix, not at the whole list.
 */
const written: string[] = [];
registerOn(IPC_CHANNELS.SSH_WRITE, (_event, sessionId, data) => written.push(`${sessionId}: ${data}`));
// Being async, this handler rejects instead of throwing, so the failure takes the `result.catch`
// path of `handleMessage`.
registerOn(IPC_CHANNELS.SSH_HOST_KEY_RESPONSE, async () => {
  throw new Error("nobody asked");
});
// Both events are sent before the handler returns, so they must also arrive before the reply.
registerHandle(IPC_CHANNELS.SSH_EXEC, async ({ windowId }, sessionId, command) => {
  sendToPage(windowId, IPC_CHANNELS.SSH_DATA, sessionId, "first");
  sendToPage(windowId, IPC_CHANNELS.SSH_DATA, sessionId, "second");
  return `ran ${command}`;
});
registerHandle(IPC_CHANNELS.SFTP_PAUSE, (_event, transferId) => void written.push(`pause ${transferId}`));
// `JSON.stringify` throws for a BigInt, so the handler succeeds but encoding its reply fails.
registerHandle(IPC_CHANNELS.SYSTEM_SELECT_FILE, () => 1n as never);
registerHandle(IPC_CHANNELS.SYSTEM_PATH_EXISTS, (_event, path) => path === "/");
registerHandle(IPC_CHANNELS.SYSTEM_LOCAL_PING, (_event, host) => ({ host, success: true }) as never);
registerHandle(IPC_CHANNELS.SFTP_DOWNLOAD, (_event, ...args) => {
  written.push(JSON.stringify(args));
  return { ok: true };
});
registerHandle(IPC_CHANNELS.SFTP_LIST_STREAM, async ({ windowId }, _sessionId, path, requestId) => {
  if (path === "/gone") throw errorOfKind("not-found", "no such directory");
  sendToPage(windowId, IPC_CHANNELS.SFTP_LIST_STREAM_BATCH, { requestId, rows: [[path]] as never });
  return { ok: true } as never;
});

/**
 * By the time an immediate runs, promise callbacks that were already queued have finished,
 * including the one that reports an async handler's rejection.
 */
const settle = () => new Promise((resolve) => setImmediate(resolve));

test("the bridge object has every member of the catalogue, and its members answer", async () => {
  const { zyravik } = openBridgedPage();
  const members = Object.entries(zyravik).flatMap(([group, value]) =>
    typeof value === "function" ? [group] : Object.keys(value).map((name) => `${group}.${name}`),
  );
  const declared = Object.values(CATALOGUE).map(({ member }) => member);
  // The two names added by hand are bridge members without a catalogue entry. A new one of that
  // sort must be added here too.
  assert.deepEqual(new Set(members), new Set([...declared, "system.getPathForFile", "system.getPlatform"]));
  assert.equal(zyravik.system.getPlatform(), process.platform);
  assert.equal(await zyravik.system.pathExists("/"), true);
});

test("a channel without a handler is named", () => {
  assert.throws(assertEveryChannelHandled, /^Error: No handler answers .*updater:check/);
});

test("a failed request reaches the page with its kind", async () => {
  const { zyravik, windowId } = openBridgedPage();
  sessionAccess.transfer("kinds", windowId);
  const kindFor = (sessionId: string) => zyravik.sftp.listDirStream(sessionId, "/gone", "r", () => {}).catch(kindOf);
  assert.equal(await kindFor("kinds"), "not-found");
  // Nobody owns "foreign", so the request is refused before the handler can throw its "not-found"
  // error, and the refusal has no kind.
  assert.equal(await kindFor("foreign"), undefined);
});

test("a request whose result cannot be sent fails", async () => {
  const { zyravik } = openBridgedPage();
  await assert.rejects(zyravik.system.selectFile(), /BigInt/);
});

test("events reach the page before the reply to a request that was sent after them", async () => {
  const { zyravik, windowId } = openBridgedPage();
  sessionAccess.transfer("order", windowId);
  const seen: unknown[] = [];
  zyravik.ssh.onData((_sessionId, data) => seen.push(data));
  // The reply is appended only when the await ends, so its position in `seen` shows whether it
  // overtook an event.
  seen.push(await zyravik.ssh.exec("order", "uptime"));
  assert.deepEqual(seen, ["first", "second", "ran uptime"]);
});

test("a page reaches only its own sessions and transfers, until it is gone", async () => {
  const owner = openBridgedPage();
  const stranger = openBridgedPage();
  sessionAccess.transfer("owned", owner.windowId);
  transferAccess.claim("upload", "owned", owner.windowId);

  assert.equal(await owner.zyravik.ssh.exec("owned", "id"), "ran id");
  // The handler is given "upload" without the file number, because `requireTransferAccess` returns
  // the id that is passed on.
  await owner.zyravik.sftp.pause("upload:12");
  assert.equal(written.at(-1), "pause upload", "a file stands for its whole transfer");
  await assert.rejects(owner.zyravik.sftp.pause("upload:x"), /Transfer is not owned by this window/);
  await assert.rejects(
    stranger.zyravik.ssh.exec("owned", ""),
    /^Error: Error invoking remote method 'ssh:exec': Session is not owned by this window$/,
    "the owner is asked for before the other arguments",
  );
  await assert.rejects(stranger.zyravik.sftp.pause("upload"), /Transfer is not owned by this window/);
  assert.throws(() => transferAccess.claim("upload", "owned", stranger.windowId), /owned by another window/);

  owner.close();
  assert.equal(sessionAccess.ownerOf("owned"), undefined);
  // The same claim threw while the owner was open. It passes now because closing the page released
  // the transfer as well as the session.
  transferAccess.claim("upload", "owned", stranger.windowId);
});

test("only the application's own page is heard", async () => {
  const page = openBridgedPage();
  sessionAccess.transfer("guarded", page.windowId);
  const errors: string[][] = [];
  page.zyravik.system.onIpcError((...error) => errors.push(error));
  // The empty text is no URL, the second address has the right origin but the wrong path, and the
  // last two have another origin.
  for (const address of ["", "https://zyravik.localhost/other", "https://example.org/", "file:///index.html"]) {
    page.state.url = address;
    page.zyravik.ssh.write("guarded", "rm -rf /");
    await assert.rejects(page.zyravik.system.pathExists("/"), /IPC sender is not trusted/, address);
  }
  assert.ok(!written.some((line) => line.startsWith("guarded")));
  assert.deepEqual(errors, [], "terminal input fails in silence");

  // The page still has the last refused address here, so this message is reported without reaching
  // the handler.
  page.zyravik.ssh.respondHostKey("guarded", true);
  // Only origin and path are compared, so the query does not matter.
  page.state.url = "https://zyravik.localhost/?child=1&sid=guarded";
  await settle();
  page.zyravik.ssh.respondHostKey("guarded", true);
  assert.equal(await page.zyravik.system.pathExists("/"), true);
  await settle();
  assert.deepEqual(errors, [
    ["ssh:host-key-response", "IPC sender is not trusted"],
    ["ssh:host-key-response", "nobody asked"],
  ]);
});

test("arguments are checked in the core, in the words of their rules", async () => {
  const { zyravik, windowId } = openBridgedPage();
  sessionAccess.transfer("s", windowId);
  // Lengths depend on the unit: 16,385 emoji make a string of length 32,770, and 22,000 of the
  // Chinese characters take 66,000 bytes in UTF-8.
  for (const [call, reason] of [
    [() => zyravik.system.pathExists(""), /本地路径不能为空/],
    [() => zyravik.system.pathExists(7 as never), /本地路径必须是字符串/],
    [() => zyravik.system.pathExists("😀".repeat(16_385)), /本地路径过长/],
    [() => zyravik.ssh.exec("x".repeat(257), "id"), /标识符过长/],
    [
      () => zyravik.system.selectFile({ filters: [{ name: "字".repeat(22_000), extensions: [] }] }),
      /^Error: .*file dialog options is too large$/,
    ],
  ] as const) {
    await assert.rejects(call(), reason);
  }
});

test("a costly request is limited for each page, wrong ones included", async () => {
  const { zyravik } = openBridgedPage();
  // Each round counts twice, since the rate limit is checked before the arguments: 60 rounds make
  // 120 requests. If invalid ones were free, the next request would be only the 61st and would
  // pass.
  for (let count = 0; count < 60; count++) {
    await zyravik.system.localPing("127.0.0.1");
    await assert.rejects(zyravik.system.localPing("two words"));
  }
  await assert.rejects(zyravik.system.localPing("127.0.0.1"), /Too many IPC requests/);
  // The limit's key contains the window id, so another page starts with its own count.
  await openBridgedPage().zyravik.system.localPing("127.0.0.1");
});

test("each registration of a callback is one of its own", async () => {
  const { zyravik, windowId } = openBridgedPage();
  let calls = 0;
  const count = () => calls++;
  const stopFirst = zyravik.ssh.onConnected(count);
  const stopSecond = zyravik.ssh.onConnected(count);
  const connect = async () => {
    calls = 0;
    sendToPage(windowId, IPC_CHANNELS.SSH_CONNECTED, "s");
    await settle();
    return calls;
  };
  assert.equal(await connect(), 2);
  stopFirst();
  // Stopping twice must not remove the second registration, although it uses the same function.
  stopFirst();
  assert.equal(await connect(), 1);
  stopSecond();
  assert.equal(await connect(), 0);
});

test("members that do more than pass their arguments on", async () => {
  const { zyravik, windowId } = openBridgedPage();
  sessionAccess.transfer("files", windowId);
  const batches: string[] = [];
  const list = (path: string, requestId: string) =>
    zyravik.sftp.listDirStream("files", path, requestId, (entries) => batches.push(`${requestId} ${entries[0]?.name}`));
  // Both listings run at once on one session, so only the request id can lead each batch to its
  // own callback.
  await Promise.all([list("/a", "1"), list("/b", "2")]);
  assert.deepEqual(batches, ["1 /a", "2 /b"]);
  await assert.rejects(list("/gone", "3"), /no such directory/);

  await zyravik.sftp.download("files", "/remote", "/local", "t");
  // Four arguments were given, but the handler receives eight. `JSON.stringify` writes undefined
  // in a list as null, so the last two may be either.
  assert.equal(written.at(-1), '["files","/remote","/local","t",false,false,null,null]');
  zyravik.system.localTraceStop("no longer there");
});

test("a page that lags behind asks its senders to wait", async () => {
  const { state, windowId, calls, close } = openBridgedPage();
  assert.equal(sendToPage(windowId, IPC_CHANNELS.SSH_DATA, "s", "little"), true);
  // This is above the high-water mark of 512 * 1024 = 524,288 bytes. The event is still sent;
  // false only asks the sender to wait.
  state.unreadBytes = 1_000_000;
  assert.equal(sendToPage(windowId, IPC_CHANNELS.SSH_DATA, "s", "flood"), false);
  await pageCaughtUp(windowId);
  assert.equal(calls.at(-1)?.[0], "caughtUp");
  close();
  // A closed page counts as keeping up, so that no sender waits for it.
  assert.equal(sendToPage(windowId, IPC_CHANNELS.SSH_DATA, "s", "nobody is there"), true);
});

test("what is no message at all is dropped, and the page goes on", async () => {
  const { zyravik, emit, state } = openBridgedPage();
  // In turn: broken JSON, two values that cannot be destructured as a list, a list without
  // members, a channel that is no string and would throw if converted to one, and a request
  // without its argument list.
  for (const text of ["{", "null", "7", "[]", '[0,{"toString":0},[]]', '[1,"system:path-exists"]']) {
    emit("message", text, state.url);
  }
  assert.equal(await zyravik.system.pathExists("/"), true);
});

test("the window with a link is told when no program can open it", async (t) => {
  const page = openBridgedPage();
  const errors: string[] = [];
  page.zyravik.system.onIpcError((action) => errors.push(action));
  standIn(t, "linux", {});
  openExternalIfAllowed("mailto:user@example.org", page.windowId);
  // `openExternalIfAllowed` returns before the attempt to open the link has failed, so the event
  // has to be awaited.
  await waitUntil(() => errors.length > 0);
  assert.deepEqual(errors, ["open-link"]);
});
