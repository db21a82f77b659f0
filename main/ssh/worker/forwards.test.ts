import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { after, test } from "node:test";
import { startDelayRelay } from "../../../tests/support/delay-relay.ts";
import { freePort, startSshServer } from "../../../tests/support/ssh-server.ts";
import { SshWorker } from "../../../tests/support/ssh-worker.ts";
import { waitUntil } from "../../../tests/support/wait.ts";

const server = await startSshServer({ after });
const worker = await SshWorker.connect({ after }, server.connection());

/** Waits until the client has ended its side, then sends the same bytes back and ends too. */
const patient = createServer({ allowHalfOpen: true }, async (socket) => socket.end(await contentOf(socket)));

async function contentOf(socket: Socket): Promise<Buffer> {
  const received: Buffer[] = [];
  socket.on("data", (bytes: Buffer) => received.push(bytes));
  await once(socket, "end");
  return Buffer.concat(received);
}

await new Promise<void>((resolve) => patient.listen(0, "127.0.0.1", resolve));
after(() => patient.close());
const target = patient.address();
const targetPort = typeof target === "object" && target ? target.port : 0;

const content = randomBytes(12_000_000);

test("a direct channel carries the end of each direction on its own, and waits for its reader", async () => {
  const id = worker.newId();
  const received = () =>
    Buffer.concat(worker.messages.flatMap((message) => (message.type === "forwardOut-data" ? [message.data] : [])));
  const first = new Uint8Array(content.subarray(0, 100));
  worker.send({ type: "forwardOut", id, host: "127.0.0.1", port: targetPort, initial: first });
  await worker.next("forwardOut-ready");
  worker.send({ type: "forwardOut-data", id, data: new Uint8Array(content.subarray(100)) });
  // The server's side is still reading, so the channel soon has room again.
  await worker.next("forwardOut-pause");
  await worker.next("forwardOut-resume");

  worker.isBusy = true;
  worker.send({ type: "forwardOut-end", id });
  await worker.request({ type: "exec", cmd: "sleep 0.3" });
  assert.ok(received().length < 4_000_000, `${received().length} bytes came at once`);
  worker.isBusy = false;
  await worker.next("forwardOut-end");
  assert.ok(received().equals(content));
  assert.equal((await worker.next("forwardOut-closed")).id, id);
});

test("on a slow line a typed key does not wait behind forwarded bytes or a program's output", async (t) => {
  const { port } = await startDelayRelay(t, { port: server.port, delayMs: 5, bytesPerSec: 2_000_000 });
  const knownHosts = server.knownHosts.map((known) => ({ ...known, port }));
  const slow = await SshWorker.connect(t, server.connection({ port, knownHosts }));
  await slow.shows("$");
  let arrived = 0;
  const endless = createServer((socket) => {
    socket.on("data", ({ length }) => {
      arrived += length;
    });
  });
  endless.listen(0, "127.0.0.1");
  t.after(() => endless.close());
  await once(endless, "listening");
  const { port: endlessPort } = endless.address() as AddressInfo;
  const id = slow.newId();
  slow.send({ type: "forwardOut", id, host: "127.0.0.1", port: endlessPort });
  await slow.next("forwardOut-ready");
  slow.send({ type: "forwardOut-data", id, data: new Uint8Array(16_000_000) });
  await waitUntil(() => arrived > 2_000_000);
  // A busy machine can delay a single key, but a queue on the line delays every key.
  const wentFirst: number[] = [];
  for (let typed = "k"; wentFirst.length < 3; typed += "k") {
    const before = arrived;
    slow.send({ type: "write", data: "k" });
    await slow.shows(`$ ${typed}`);
    wentFirst.push(arrived - before);
  }
  assert.ok(Math.min(...wentFirst) < 1_000_000, `${wentFirst} bytes went first`);
  slow.send({ type: "forwardOut-close", id });

  slow.send({ type: "write", data: "\x15yes a long line that goes on and on\r" });
  await slow.until(() => slow.outputLength > 2_000_000);
  const before = slow.outputLength;
  slow.send({ type: "write", data: "\x03" });
  await slow.shows("^C");
  const after = slow.outputLength - before;
  assert.ok(after < 1_000_000, `${after} characters came before the answer to Ctrl+C`);
});

test("a direct channel that nobody takes fails, and one that is given up early is closed again", async () => {
  const port = await freePort();
  worker.send({ type: "forwardOut", id: worker.newId(), host: "127.0.0.1", port });
  assert.match((await worker.next("forwardOut-error")).error, /Connection refused/);

  const connected = once(patient, "connection");
  const id = worker.newId();
  worker.send({ type: "forwardOut", id, host: "127.0.0.1", port: targetPort });
  worker.send({ type: "forwardOut-close", id });
  const [socket] = await connected;
  await once(socket, "close");
});

for (const bindAddr of ["127.0.0.1", "localhost", "0.0.0.0"]) {
  test(`the server listens on ${bindAddr} for an address here, until it is told to stop`, async () => {
    const request = { bindAddr, bindPort: 0, targetHost: "127.0.0.1", targetPort };
    const port = await worker.request({ type: "listenForward", ...request });
    const client = connect({ port, host: "127.0.0.1", allowHalfOpen: true });
    client.end(content);
    assert.ok((await contentOf(client)).equals(content));

    await assert.rejects(worker.request({ type: "listenForward", ...request, bindPort: port }), /Unable to bind/);
    await worker.request({ type: "unlistenForward", bindAddr, bindPort: port });
    await assert.rejects(once(connect({ port, host: "127.0.0.1" }), "connect"), /ECONNREFUSED/);
  });
}

test("a client of the server's listener that vanishes ends the connection here", async (t) => {
  const ended = Promise.withResolvers<void>();
  const service = createServer((socket) => {
    socket.on("error", () => {}).on("close", () => ended.resolve());
    socket.write(content);
  });
  service.listen(0, "127.0.0.1");
  t.after(() => service.close());
  await once(service, "listening");
  const { port: servicePort } = service.address() as AddressInfo;
  const request = { bindAddr: "127.0.0.1", bindPort: 0, targetHost: "127.0.0.1", targetPort: servicePort };
  const client = connect({ port: await worker.request({ type: "listenForward", ...request }), host: "127.0.0.1" });
  await once(client, "data");
  client.resetAndDestroy();
  await ended.promise;
});

test("a connection to the server's listener ends when nobody answers here", async () => {
  const request = { bindAddr: "127.0.0.1", bindPort: 0, targetHost: "127.0.0.1", targetPort: await freePort() };
  const client = connect({ port: await worker.request({ type: "listenForward", ...request }), host: "127.0.0.1" });
  client.resume();
  await once(client, "close");
});
