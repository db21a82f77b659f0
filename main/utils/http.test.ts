/*
 * Sends requests to servers on this computer, to check the limits on an answer and the choice
 * between a proxy and a direct connection. `serve` starts a server on a free port and closes it
 * after the test.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import http from "node:http";
import type { AddressInfo } from "node:net";
import test, { type TestContext } from "node:test";
import { fetchText } from "./http.ts";

async function serve(t: TestContext, answer: http.RequestListener) {
  const server = http.createServer(answer).listen(0, "127.0.0.1");
  t.after(() => server.close().closeAllConnections());
  await once(server, "listening");
  return { server, host: `127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test("an answer is bounded in size and time, and a cut one is no answer", async (t) => {
  const { host } = await serve(t, ({ url }, response) => {
    if (url === "/six-bytes") response.writeHead(404).end("你好");
    if (url === "/stalls") response.write("a");
    // Nine bytes are announced and one is sent. Destroying in the callback lets that one go out
    // first.
    if (url === "/cut") response.writeHead(200, { "Content-Length": 9 }).write("a", () => response.destroy());
  });
  // The two characters take three bytes each in UTF-8, so a limit of 6 lets them pass and 5 does
  // not.
  const { status, body } = await fetchText(`http://${host}/six-bytes`, { maxBytes: 6 });
  assert.deepEqual([status, body], [404, "你好"]);
  await assert.rejects(fetchText(`http://${host}/six-bytes`, { maxBytes: 5 }), { kind: "too-large" });
  await assert.rejects(fetchText(`http://${host}/cut`), { code: "ECONNRESET" });
  // `/silent` gets no answer at all, so the failure comes before the headers. `/stalls` sends
  // headers and one byte, so it comes while the body is read.
  for (const path of ["/silent", "/stalls"]) {
    await assert.rejects(fetchText(`http://${host}${path}`, { timeoutMs: 100 }), { kind: "timeout" });
    await assert.rejects(fetchText(`http://${host}${path}`, { idleTimeoutMs: 100 }), { kind: "timeout" });
    const signal = AbortSignal.timeout(100);
    await assert.rejects(fetchText(`http://${host}${path}`, { signal }), { name: "TimeoutError" });
  }
});

test("a proxy carries the requests that name it, except those to this computer", async (t) => {
  const { server, host: proxyHost } = await serve(t, ({ url }, response) => response.end(`proxy: ${url}`));
  const tunnels: unknown[] = [];
  server.on("connect", ({ url }, socket) => {
    tunnels.push(url);
    // Refusing the tunnel is enough to see which target was asked for, without a TLS server behind
    // it.
    socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  });
  const { host } = await serve(t, (_request, response) => response.end("direct"));
  const proxy = { http_proxy: proxyHost, https_proxy: `http://${proxyHost}` };
  assert.equal((await fetchText("http://service.invalid/a", { proxy })).body, "proxy: http://service.invalid/a");
  assert.equal((await fetchText(`http://${host}/`, { proxy })).body, "direct");
  await assert.rejects(fetchText("https://service.invalid/", { proxy }), /403/);
  assert.deepEqual(tunnels, ["service.invalid:443"]);
});
