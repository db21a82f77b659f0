import assert from "node:assert/strict";
import { once } from "node:events";
import { truncateSync } from "node:fs";
import { get, type IncomingMessage, Server } from "node:http";
import { after, test } from "node:test";
import { writeTree } from "../../tests/support/remote-tree.ts";
import { startSshCore } from "../../tests/support/ssh-core.ts";
import { startSshServer } from "../../tests/support/ssh-server.ts";
import { waitUntil } from "../../tests/support/wait.ts";

const core = await startSshCore({ after });
(await import("./document-handlers.ts")).registerDocumentIpcHandlers();
const { startStreamServer, stopStreamServer } = await import("./stream-server.ts");
await startStreamServer();
after(stopStreamServer);
const server = await startSshServer({ after });
const page = core.openPage({ after });
const { id } = await page.connect(server.connection());
const root = writeTree(server, "media", {
  "a b+图.SVG": "0123456789",
  link: "-> a b+图.SVG",
  empty: "",
  "film.mp4": "",
});

async function addressOf(name: string): Promise<string> {
  const { port, token } = await page.zyravik.system.getStreamPort(id);
  return `http://127.0.0.1:${port}/stream/${id}?path=${encodeURIComponent(`${root}/${name}`)}&token=${token}`;
}

test("a file is served whole or by one range", async () => {
  const refused = ["bytes=10-", "bytes=5-2", "bytes=-0", "bytes=-", "bytes=0-1,5-9", "items=0-9"];
  for (const [name, range, expected] of [
    ["a b+图.SVG", "", "200 null 0123456789"],
    ["link", "bytes=0-", "206 bytes 0-9/10 0123456789"],
    ["link", "bytes=-3", "206 bytes 7-9/10 789"],
    ["link", "bytes=-50", "206 bytes 0-9/10 0123456789"],
    ["link", "bytes=5-999", "206 bytes 5-9/10 56789"],
    ...refused.map((range) => ["link", range, "416 bytes */10 "] as const),
    ["empty", "", "200 null "],
    ["empty", "bytes=0-", "416 bytes */0 "],
    [".", "", "400 null Not a file"],
    ["none", "", "404 null "],
  ] as const) {
    const response = await fetch(await addressOf(name), { headers: range ? { range } : {} });
    assert.equal(`${response.status} ${response.headers.get("content-range")} ${await response.text()}`, expected);
  }
  const { headers } = await fetch(await addressOf("a b+图.SVG"), { method: "HEAD" });
  assert.deepEqual(
    ["content-type", "content-length", "content-security-policy"].map((name) => headers.get(name)),
    ["image/svg+xml", "10", "sandbox"],
  );
});

test("a page shows media, and nothing but its own script runs there", async () => {
  const view = async (name: string) => fetch((await addressOf(name)).replace("/stream/", "/view/"));
  const page = await view("a b+图.SVG");
  const [, nonce] = /script-src 'nonce-([^']+)'/.exec(page.headers.get("content-security-policy") ?? "") ?? [];
  assert.ok(nonce && (await page.text()).includes(`<script nonce="${nonce}">`));
  assert.equal((await view("link")).status, 404);
  const hostile = await (await view("</script><script>alert(1)</script>.png")).text();
  assert.equal(hostile.split("</script>").length, 2);
});

test("a token serves its own session, until an hour after its last use", async (t) => {
  const statusOf = async (address: string, method = "GET") => (await fetch(address, { method })).status;
  const address = await addressOf("link");
  assert.equal(await statusOf(address, "POST"), 405);
  assert.equal(await statusOf(address.replace("/stream/", "/stream/a/")), 404);
  assert.equal(await statusOf(address.replace(/&token=.*/, "")), 403);
  assert.equal(await statusOf(address.replace("path=", "other=")), 400);
  assert.equal(await statusOf(address), 200);
  assert.equal(await statusOf(address.replace(id, "other")), 403);
  assert.equal(await statusOf(address), 403);

  const film = await addressOf("link");
  let now = Date.now();
  t.mock.method(Date, "now", () => now);
  for (const [pauseMs, status] of [
    [3_000_000, 200],
    [3_000_000, 200],
    [3_600_001, 403],
  ] as const) {
    now += pauseMs;
    assert.equal(await statusOf(film), status);
  }
  assert.equal(await statusOf(await addressOf("link")), 200);
});

test("a player that seeks and pauses in 4 GiB causes some MiB of reading, and ends it by leaving", async (t) => {
  truncateSync(`${root}/film.mp4`, 2 ** 32);
  const { sftpReadRange } = core.sshManager;
  const read = { bytes: 0, isPaused: false, hasEnded: false };
  const observed: typeof sftpReadRange = (sessionId, path, start, end, consumer) =>
    sftpReadRange(sessionId, path, start, end, {
      ...consumer,
      onData(bytes) {
        read.bytes += bytes.length;
        return consumer.onData(bytes);
      },
      async waitForDrain() {
        read.isPaused = true;
        await consumer.waitForDrain();
        read.isPaused = false;
      },
    }).finally(() => Object.assign(read, { hasEnded: true }));
  t.mock.method(core.sshManager, "sftpReadRange", observed);

  const request = get(await addressOf("film.mp4"), { headers: { range: `bytes=${3 * 2 ** 30}-` } });
  const [response] = (await once(request, "response")) as [IncomingMessage];
  assert.equal(response.headers["content-length"], String(2 ** 30));
  await waitUntil(async () => {
    const before = read.bytes;
    for (let trip = 0; trip < 20; trip++) await core.sshManager.sftpStat(id, root);
    return read.isPaused && read.bytes === before;
  });
  assert.ok(read.bytes < 2 ** 25, `${read.bytes} bytes were read`);
  request.destroy();
  await waitUntil(() => read.hasEnded);
});

test("a server that cannot listen has port 0", async (t) => {
  stopStreamServer();
  t.mock.method(Server.prototype, "listen", function (this: Server) {
    queueMicrotask(() => this.emit("error", new Error("EADDRNOTAVAIL")));
    return this;
  });
  assert.equal(await startStreamServer(), 0);
});
