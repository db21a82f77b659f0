import "./ssh2-internals.ts"; // Must come first, because it changes the library while that is loaded.
import assert from "node:assert/strict";
import { getDiffieHellman } from "node:crypto";
import { once } from "node:events";
import { createRequire } from "node:module";
import { test } from "node:test";
import ssh2 from "ssh2";
import { startHostileServer } from "../../../tests/support/hostile-server.ts";
import { call } from "./call.ts";
import { createFastDiffieHellman } from "./diffie-hellman.ts";
import { ALGORITHM_NAMES, openShell } from "./ssh2-internals.ts";

const OF_A_CLIENT = [
  "_callbacks.push",
  "_chanMgr.add",
  "_protocol.channelWindowAdjust",
  "_protocol.exec",
  "_protocol.ping",
  "_protocol.session",
  "_protocol.signal",
  "_resetKA",
];
const OF_A_CHANNEL = [
  "_callbacks.push",
  "_client._protocol",
  "_readableState.highWaterMark",
  "incoming.window",
  "outgoing.id",
  "outgoing.state",
  "outgoing.window",
  "subtype",
  "type",
];
const OF_A_FILE_CHANNEL = [
  "_client._protocol",
  "_maxReadLen",
  "_maxWriteLen",
  "incoming.window",
  "outgoing.id",
  "outgoing.state",
  "push",
  "destroy",
];
const OF_THE_MODULE = ["MAX_WINDOW", "PACKET_SIZE", "windowAdjust"];
const OF_THE_NAMES = ["DEFAULT_SERVER_HOST_KEY", "SUPPORTED_CIPHER", "SUPPORTED_KEX", "SUPPORTED_MAC"];

test("the padding of packets is random, and stays within its bounds", () => {
  const { NullCipher } = createRequire(import.meta.url)("ssh2/lib/protocol/crypto.js");
  const cipher = new NullCipher(0, () => {});
  const packets = Array.from({ length: 5000 }, () => cipher.allocPacket(8) as Buffer);
  const paddings = packets.map((packet) => packet.subarray(13).toString("hex"));
  assert.equal(new Set(paddings).size, packets.length);
  assert.ok(packets.every((packet) => packet.readUInt32BE(0) === packet.length - 4));
});

test("keys are agreed on as Node.js does it, however long the prime is", () => {
  for (const group of ["modp14", "modp18"]) {
    const [prime, generator] = [getDiffieHellman(group).getPrime(), getDiffieHellman(group).getGenerator()];
    const [ours, others] = [createFastDiffieHellman(prime, generator), getDiffieHellman(group)];
    const value = ours.generateKeys();
    const secret = ours.computeSecret(others.generateKeys());
    assert.deepEqual(secret, others.computeSecret(value));
  }
});

test("the SSH library still has every private member that is used", async (t) => {
  const { host, port, username, password } = await startHostileServer(t, { sftp: () => {} });
  const client = new ssh2.Client();
  t.after(() => client.end());
  client.connect({ host, port, username, password });
  await once(client, "ready");
  const channel = await call((opened) =>
    openShell(client, { rows: 24, cols: 80, height: 0, width: 0, term: "xterm" }, false, opened),
  );
  const sftp = await call((opened) => client.sftp(opened));
  const module = createRequire(import.meta.url)("ssh2/lib/Channel.js");

  const missing = (owner: unknown, paths: string[]) =>
    paths.filter((path) => {
      let value = owner as Record<string, unknown> | undefined;
      for (const name of path.split(".")) value = value?.[name] as typeof value;
      return value === undefined;
    });
  assert.deepEqual(
    {
      client: missing(client, OF_A_CLIENT),
      channel: missing(channel, OF_A_CHANNEL),
      fileChannel: missing(sftp, OF_A_FILE_CHANNEL),
      module: missing(module, OF_THE_MODULE),
      names: missing(ALGORITHM_NAMES, OF_THE_NAMES),
    },
    { client: [], channel: [], fileChannel: [], module: [], names: [] },
  );
});
