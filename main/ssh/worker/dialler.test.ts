import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { test } from "node:test";
import { dial } from "./dialler.ts";

test("what is written in one turn leaves together", async (t) => {
  const server = createServer().listen(0, "127.0.0.1");
  t.after(() => server.close());
  const accepted = once(server, "connection") as Promise<[Socket]>;
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const socket = await dial({ host: "127.0.0.1", port }, undefined, t.signal);
  t.after(() => socket.destroy());
  for (const packet of ["one", "two", "three"]) socket.write(packet);
  assert.equal(socket.writableLength, 11, "each packet was handed to the system on its own");
  const [peer] = await accepted;
  const [bytes] = await once(peer, "data");
  assert.equal(String(bytes), "onetwothree");
});
