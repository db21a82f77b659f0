/*
 * Runs port forwards end to end: test helpers start a core and SSH servers, pages create or
 * configure local, remote and dynamic forwards, and plain TCP sockets check what arrives. The core
 * is shared by the tests that open pages, while servers, services and pages belong to the scope of
 * one test. A service port from `serve` goes into a configuration built by `rule`, and `refused`
 * then tells whether a port still accepts connections. Starts, stops and reconnects settle
 * asynchronously, so state is mostly polled with `waitUntil` before it is asserted. The last test
 * drives a `TunnelManager` directly with hand-made callbacks.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { connect, createServer, type Socket } from "node:net";
import { networkInterfaces } from "node:os";
import { text } from "node:stream/consumers";
import { after, test } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import type { TunnelConfig } from "../../../bridge/records/connections.ts";
import { startSshCore } from "../../../tests/support/ssh-core.ts";
import { freePort, type Scope, startSshServer } from "../../../tests/support/ssh-server.ts";
import { waitUntil } from "../../../tests/support/wait.ts";

const core = await startSshCore({ after });
const MEGABYTE = 1024 * 1024;

/**
 * The id comes from type and local port, so `rule("local", 8080)` is "local-8080", and two rules
 * of one session must differ in one of them. For a "remote" rule, `localPort` is the service on
 * this machine and `remotePort` the port opened on the server. `more` is spread last and overrides
 * the defaults.
 */
function rule(type: TunnelConfig["type"], localPort: number, remotePort = 0, more: Partial<TunnelConfig> = {}) {
  const config: TunnelConfig = {
    id: `${type}-${localPort}`,
    name: "规则",
    type,
    localPort,
    remotePort,
    autoStart: true,
    active: false,
  };
  return { ...config, ...more };
}

/** Starts a service on this machine, which is also the server's machine. */
async function serve(scope: Scope, answer: (socket: Socket) => void): Promise<number> {
  const sockets = new Set<Socket>();
  // With half-open sockets, the client's end does not close the service's side by itself, so an
  // answer can still follow it.
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    sockets.add(socket);
    // An "error" event without a listener would be thrown and end the test process, for instance
    // when a client resets its connection.
    socket.on("error", () => {});
    answer(socket);
  });
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  scope.after(() => {
    // `server.close()` only stops accepting, so connections that are still open have to be
    // destroyed separately.
    for (const socket of sockets) socket.destroy();
    server.close();
  });
  return (server.address() as { port: number }).port;
}

/** Answers only after it has received everything, as many old protocols do. */
const countWhenDone = (socket: Socket) => {
  let length = 0;
  socket.on("data", (bytes) => {
    length += bytes.length;
  });
  socket.on("end", () => socket.end(`got ${length}`));
};

/**
 * Any connection error counts as refused. A successful probe is a real connection, so it also
 * passes through the forward to its service.
 */
const refused = async (port: number, host = "127.0.0.1") => {
  const socket = connect(port, host);
  const isOpen = await new Promise((resolve) => {
    socket.once("connect", () => resolve(true));
    socket.once("error", () => resolve(false));
  });
  socket.destroy();
  return !isOpen;
};

async function openSession(t: Scope) {
  const server = await startSshServer(t);
  const page = core.openPage(t);
  const session = await page.connect(server.connection({ autoReconnect: true }));
  const { tunnel } = page.zyravik;
  return { server, page, session, tunnel, create: (config: TunnelConfig) => tunnel.create(session.id, config) };
}

test("each direction of a forwarded connection ends by itself", async (t) => {
  const { create } = await openSession(t);
  const service = await serve(t, countWhenDone);
  const [local, remote, dynamic] = [await freePort(), await freePort(), await freePort()];
  await create(rule("local", local, service));
  await create(rule("remote", service, remote));
  await create(rule("dynamic", dynamic));

  for (const port of [local, remote]) {
    // The client ends its own side after 5 MB but keeps reading. The service answers "got 5242880"
    // only after seeing that end, so the forward must pass it on without closing the way back.
    const client = connect({ port, host: "127.0.0.1", allowHalfOpen: true });
    client.end(Buffer.alloc(5 * MEGABYTE));
    assert.equal(await text(client), `got ${5 * MEGABYTE}`);
  }
  // The dynamic forward is a SOCKS5 proxy. The bytes are a greeting without login, then a request
  // to connect to an IPv4 address, with the port's high byte first: port 8080 would be 31, 144.
  const client = connect({ port: dynamic, host: "127.0.0.1", allowHalfOpen: true });
  // Sends everything at once, even the payload, without waiting for any answer.
  client.end(
    Buffer.concat([Buffer.of(5, 1, 0, 5, 1, 0, 1, 127, 0, 0, 1, service >> 8, service & 255), Buffer.alloc(7)]),
  );
  // Two bytes accept the greeting and ten the request. "got 7" shows that the payload sent along
  // with the handshake reached the service complete and without handshake bytes.
  assert.equal(await text(client), "\x05\x00\x05\x00\x00\x01\x00\x00\x00\x00\x00\x00got 7");
});

test("a slow reader slows its sender down and leaves the core's memory as it is", async (t) => {
  const { create } = await openSession(t);
  let sent = 0;
  const service = await serve(t, (socket) => {
    const block = Buffer.alloc(MEGABYTE, "x");
    const send = () => {
      while (sent < 400 && socket.write(block)) sent += 1;
      if (sent < 400) socket.once("drain", send);
      else socket.end();
    };
    send();
  });
  const local = await freePort();
  await create(rule("local", local, service));
  const client = connect(local, "127.0.0.1");
  // Nothing is read from here on, so the standstill has to travel back through the forward to the
  // service.
  client.pause();
  await waitUntil(() => sent > 0);
  let before = -1;
  // Two equal readings 300 ms apart mean that the sender has stalled. The start value -1 forces at
  // least one wait.
  while (before !== sent) {
    before = sent;
    await sleep(300);
  }
  assert.ok(sent < 40, `${sent} MB were taken from a sender whose reader waits`);
  // Reading resumes the stream, which shows that a stalled forward continues and loses nothing.
  let received = 0;
  for await (const bytes of client) received += bytes.length;
  // A block for which `write` returns false is still sent but not counted, so more than 400 MB may
  // arrive.
  assert.ok(received >= 400 * MEGABYTE);
});

test("a proxy client may speak byte by byte, and is told why it is refused", async (t) => {
  const { create } = await openSession(t);
  const service = await serve(t, (socket) => socket.end("hello"));
  const port = await freePort();
  await create(rule("dynamic", port));
  const [high, low] = [service >> 8, service & 255];
  const name = Buffer.from("localhost");
  // Nothing listens on this port, so a connection through the proxy to it fails.
  const nobody = await freePort();

  // Each entry holds the client's bytes and the whole answer up to the close. Refusals after an
  // accepted greeting therefore begin with 5, 0, and the reason is the fourth byte: 7 for the
  // command, 8 for the address type, 5 for a refused connection.
  for (const [what, request, answer] of [
    [
      "an address",
      [5, 1, 0, 5, 1, 0, 1, 127, 0, 0, 1, high, low],
      [5, 0, 5, 0, 0, 1, 0, 0, 0, 0, 0, 0, ...Buffer.from("hello")],
    ],
    [
      "a name",
      [5, 2, 2, 0, 5, 1, 0, 3, name.length, ...name, high, low],
      [5, 0, 5, 0, 0, 1, 0, 0, 0, 0, 0, 0, ...Buffer.from("hello")],
    ],
    ["only logins", [5, 1, 2], [5, 255]],
    ["another protocol", [4, 1, 0], [5, 255]],
    ["listening", [5, 1, 0, 5, 2, 0, 1, 127, 0, 0, 1, high, low], [5, 0, 5, 7, 0, 1, 0, 0, 0, 0, 0, 0]],
    ["an unknown kind of address", [5, 1, 0, 5, 1, 0, 9, 0], [5, 0, 5, 8, 0, 1, 0, 0, 0, 0, 0, 0]],
    ["a name without characters", [5, 1, 0, 5, 1, 0, 3, 0], [5, 0, 5, 8, 0, 1, 0, 0, 0, 0, 0, 0]],
    [
      "a closed port",
      [5, 1, 0, 5, 1, 0, 1, 127, 0, 0, 1, nobody >> 8, nobody & 255],
      [5, 0, 5, 5, 0, 1, 0, 0, 0, 0, 0, 0],
    ],
  ] as const) {
    const client = connect({ port, host: "127.0.0.1", noDelay: true });
    client.on("error", () => {}); // The client may still be writing after a refusal.
    // Registered before the first write, because a refusal can close the connection while the loop
    // is still writing.
    const closed = once(client, "close");
    const received: Buffer[] = [];
    client.on("data", (bytes: Buffer) => received.push(bytes));
    for (const byte of request) {
      client.write(Uint8Array.of(byte));
      // Gives the event loop a turn after each byte. Together with `noDelay` this keeps the bytes
      // from being merged, so the proxy has to cope with incomplete messages.
      await new Promise(setImmediate);
    }
    await closed;
    assert.deepEqual([...Buffer.concat(received)], answer, what);
  }
});

test("a forward listens on this machine only, and a stop frees its port here and on the server", async (t) => {
  const { create, tunnel, session } = await openSession(t);
  const service = await serve(t, (socket) => socket.end("hello"));
  const [local, remote] = [await freePort(), await freePort()];
  // The local rule asks for all interfaces, yet the forward must still be unreachable through the
  // machine's outside address.
  const rules = [rule("local", local, service, { localHost: "0.0.0.0" }), rule("remote", service, remote)];
  for (const config of rules) await create(config);
  const ownAddress = Object.values(networkInterfaces())
    .flat()
    .find((address) => address && !address.internal && address.family === "IPv4")?.address;
  // A machine without an external IPv4 address skips this check.
  if (ownAddress) assert.ok(await refused(local, ownAddress));
  for (const port of [local, remote]) assert.equal(await text(connect(port, "127.0.0.1")), "hello");

  // Left open during the stop, to show that a connection in use does not keep the port occupied.
  const held = connect(local, "127.0.0.1");
  await once(held, "connect");
  for (const { id } of rules) await tunnel.stop(session.id, id);
  for (const port of [local, remote]) assert.ok(await refused(port));
  assert.deepEqual(
    (await tunnel.list(session.id)).map(({ active }) => active),
    [false, false],
  );

  // Each forward is started twice at once. `Promise.all` rejects if one call fails, so the second
  // start must not stumble over the port that the first is taking.
  await Promise.all(rules.flatMap(({ id }) => [tunnel.start(session.id, id), tunnel.start(session.id, id)]));
  for (const port of [local, remote]) assert.equal(await text(connect(port, "127.0.0.1")), "hello");
  for (const { id } of rules) await tunnel.remove(session.id, id);
  for (const port of [local, remote]) assert.ok(await refused(port));
  await assert.rejects(tunnel.start(session.id, rules[0]?.id ?? ""), /隧道不存在/);
});

test("forwards that cannot start are a notice, and their session is as healthy as before", async (t) => {
  const server = await startSshServer(t);
  const page = core.openPage(t);
  const service = await serve(t, (socket) => socket.end("hello"));
  const local = await freePort();
  const notices: string[] = [];
  page.zyravik.tunnel.onStatusChange((_id, _active, notice) => notice && notices.push(notice));
  const removed = rule("local", await freePort(), service);
  // The first rule wants the port on which the service itself listens, so it fails while the other
  // two can start.
  const tunnels = [rule("local", service, service), rule("local", local, service), removed];
  const session = await page.connect(server.connection({ tunnels, autoReconnect: true }));
  await waitUntil(() => notices.length > 0);
  assert.equal(notices.join(), `隧道自动启动失败：规则（本机上的此端口正被其他程序使用: ${service}）`);
  assert.deepEqual(session.events, ["connected"]);
  assert.equal(await text(connect(local, "127.0.0.1")), "hello");
  await page.zyravik.tunnel.remove(session.id, removed.id);

  server.dropLinks();
  await session.waitForEvent("retrying");
  await waitUntil(() => refused(local));
  // The 2 asks for the second "connected", as the first one is already among the events.
  await session.waitForEvent("connected", 2);
  await waitUntil(async () => !(await refused(local)));
  assert.equal(await text(connect(local, "127.0.0.1")), "hello");
  await waitUntil(() => notices.length === 2); // By then, every forward has been started.
  assert.ok(await refused(removed.localPort), "what the user has removed stays so");
  page.bridged.close();
  await waitUntil(() => refused(local));
});

test("a forward whose far end is closed says so, until its connections succeed again", async (t) => {
  const { create, tunnel, session } = await openSession(t);
  const [local, remote, service] = [await freePort(), await freePort(), await freePort()];
  await create(rule("local", local, service));
  await create(rule("remote", service, remote));
  // Yields false for an inactive forward and undefined for an active one without a problem, so
  // `every(Boolean)` needs all to be active and failing.
  const problems = async () => (await tunnel.list(session.id)).map(({ active, problem }) => active && problem?.error);
  const use = () => Promise.all([local, remote].map((port) => text(connect(port, "127.0.0.1")).catch(() => "")));
  assert.deepEqual(await use(), ["", ""]);
  await waitUntil(async () => (await problems()).every(Boolean));
  // For the local forward the server makes the failing connection, for the remote one this machine
  // does, hence the two wordings.
  assert.deepEqual(await problems(), [
    `服务器无法连接到 localhost:${service}: Connection refused`,
    `本机无法连接到 127.0.0.1:${service}: connect ECONNREFUSED 127.0.0.1:${service}`,
  ]);
  const server = createServer((socket) => socket.end("hello")).listen(service, "127.0.0.1");
  t.after(() => server.close());
  await once(server, "listening");
  // The service being up is not enough: these connections succeed first, and then the recorded
  // problems must disappear.
  assert.deepEqual(await use(), ["hello", "hello"]);
  await waitUntil(async () => !(await problems()).some(Boolean));
});

test("of two sessions with the same forwards, the second takes over when the first ends", async (t) => {
  const server = await startSshServer(t);
  const service = await serve(t, (socket) => socket.end("hello"));
  const ports = [await freePort(), await freePort()] as const;
  const tunnels = [rule("local", ports[0], service), rule("remote", service, ports[1])];
  const page = core.openPage(t);
  const notices: unknown[] = [];
  page.zyravik.tunnel.onStatusChange((_id, _active, notice) => notice && notices.push(notice));
  const first = await page.connect(server.connection({ tunnels }));
  const listed = (sessionId: string) => page.zyravik.tunnel.list(sessionId);
  // The first session must hold both ports before the second connects, or the second could get
  // them.
  await waitUntil(async () => (await listed(first.id)).every(({ active }) => active));
  const second = await page.connect(server.connection({ tunnels }));
  await waitUntil(async () => (await listed(second.id)).filter(({ isWaiting }) => isWaiting).length === 2);
  assert.deepEqual(
    (await listed(second.id)).map(({ problem }) => problem?.error),
    ports.map((port) => `端口 ${port} 正由另一个会话的隧道“规则”使用，它结束后将接替`),
  );
  for (const port of ports) assert.equal(await text(connect(port, "127.0.0.1")), "hello");

  await page.zyravik.ssh.disconnect(first.id);
  await waitUntil(async () => (await listed(second.id)).every(({ active }) => active));
  for (const port of ports) assert.equal(await text(connect(port, "127.0.0.1")), "hello");
  // Waiting for a port shows up as a problem in the list but is not reported as a failed start.
  assert.deepEqual(notices, []);
  await assert.rejects(page.zyravik.tunnel.start(first.id, tunnels[0]?.id ?? ""), { kind: "session-unavailable" });
});

test("a forward to another place never takes over a port, and its session says so", async (t) => {
  const server = await startSshServer(t);
  const [staging, production] = [
    await serve(t, (it) => it.end("staging")),
    await serve(t, (it) => it.end("production")),
  ];
  const port = await freePort();
  const page = core.openPage(t);
  const notices: string[] = [];
  page.zyravik.tunnel.onStatusChange((_id, _active, notice) => notice && notices.push(notice));
  const open = (remotePort: number, username: string) =>
    page.connect(server.connection({ username, tunnels: [rule("local", port, remotePort)] }));
  const first = await open(staging, "tester");
  const listed = async (sessionId: string) => (await page.zyravik.tunnel.list(sessionId))[0];
  await waitUntil(async () => (await listed(first.id))?.active);
  // One differs in the target port, the other only in the user name. Both count as another place,
  // so neither may wait for the port.
  const others = [await open(production, "tester"), await open(staging, "root")];
  await waitUntil(() => notices.length === others.length);
  const notice = `隧道自动启动失败：规则（端口 ${port} 正由另一个会话的隧道“规则”使用）`;
  assert.deepEqual(notices, [notice, notice]);
  assert.equal(await text(connect(port, "127.0.0.1")), "staging");

  await page.zyravik.ssh.disconnect(first.id);
  await waitUntil(() => refused(port));
  const states = await Promise.all(others.map(({ id }) => listed(id)));
  assert.ok(states.every((state) => state && !state.active && !state.isWaiting));
});

test("a forward on the server comes back once the server has noticed that the old session is lost", async (t) => {
  const { create, tunnel, session, server } = await openSession(t);
  const service = await serve(t, (socket) => socket.end("hello"));
  const port = await freePort();
  // As the old session, which the server still believes to be alive.
  const old = createServer().listen(port, "127.0.0.1");
  await once(old, "listening");
  // The failed rule stays with the session, which is why it is listed as waiting after the
  // reconnect.
  await assert.rejects(create(rule("remote", service, port)), /Unable to bind/);
  server.dropLinks();
  await session.waitForEvent("connected", 2);
  await waitUntil(async () => (await tunnel.list(session.id))[0]?.isWaiting);
  old.close();
  await waitUntil(async () => (await tunnel.list(session.id))[0]?.active);
  assert.equal(await text(connect(port, "127.0.0.1")), "hello");
});

test("a session that is lost while its forwards start leaves no port behind", async (t) => {
  const { TunnelManager } = await import("./tunnel-manager.ts");
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<number>()];
  let isConnected = true;
  const manager = new TunnelManager({
    isConnected: () => isConnected,
    getConnectionConfig: () => undefined,
    // Reports that it was called and then hangs on `answer`, so the test decides at which moment
    // the connection is lost.
    listenForward: () => {
      asked.resolve();
      return answer.promise;
    },
    unlistenForward: async () => {},
    forwardOut: async () => {},
  });
  t.after(() => manager.stopAll("lost"));
  const local = await freePort();
  const starting = manager.startConfigured("lost", [rule("remote", 1, 1), rule("local", local, 1)]);
  await asked.promise;
  // Set before the rejection, so that code resumed by it already finds the session disconnected.
  isConnected = false;
  answer.reject(new Error("SSH disconnected"));
  await manager.stopAll("lost");
  // The start has to finish without rejecting, and only then does a refused port prove that
  // nothing opened it late.
  await starting;
  assert.ok(await refused(local));
});
