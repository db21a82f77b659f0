import assert from "node:assert/strict";
import { test } from "node:test";
import type { Connection } from "ssh2";
import { startHostileServer } from "../../../tests/support/hostile-server.ts";
import { SshWorker } from "../../../tests/support/ssh-worker.ts";

interface PrivateConnection {
  _protocol: { channelData(channelId: number, bytes: Buffer): void };
}

test("a packet as large as OpenSSH sends them does not end the connection", async (t) => {
  let client: Connection | undefined;
  const config = await startHostileServer(t, {
    connected: (connection) => {
      client = connection;
    },
  });
  for (const cipher of ["aes128-gcm@openssh.com", "chacha20-poly1305@openssh.com", "aes128-ctr"]) {
    const worker = await SshWorker.connect(t, { ...config, algorithms: { cipher: [cipher] } });
    // Nobody has this channel, so that the packet only has to be taken.
    (client as unknown as PrivateConnection)._protocol.channelData(999, Buffer.alloc(250_000));
    worker.send({ type: "write", data: `still there with ${cipher}` });
    await worker.shows(`still there with ${cipher}`);
  }
  assert.ok(client);
});

const uint32 = (value: number) => Buffer.from([value >>> 24, value >>> 16, value >>> 8, value]);
const packet = (...parts: Buffer[]) => {
  const content = Buffer.concat(parts);
  return Buffer.concat([uint32(content.length), content]);
};
const INIT = 1;
const VERSION = packet(Buffer.from([2]), uint32(3));
const NAME = Buffer.from([104]);

for (const [what, answer] of [
  ["of an unknown type", () => packet(Buffer.from([77]), uint32(0))],
  ["longer than any", () => Buffer.concat([uint32(2_000_000_000), Buffer.alloc(100)])],
  ["without its end", (id: Buffer) => packet(NAME, id, uint32(1), uint32(99))],
  ["with four billion names", (id: Buffer) => packet(NAME, id, uint32(0xffffffff))],
  ["before the first question", undefined],
] as const) {
  test(`a wrong SFTP reply, ${what}, fails the request alone and says why`, async (t) => {
    const config = await startHostileServer(t, {
      sftpPacket(channel, request) {
        if (request[4] !== INIT) channel.write(answer?.(request.subarray(5, 9)) ?? "");
        else channel.write(answer ? VERSION : Buffer.concat([VERSION, packet(Buffer.from([77]))]));
      },
    });
    const worker = await SshWorker.connect(t, config);
    for (let attempt = 0; attempt < 3; attempt++) {
      await assert.rejects(worker.request({ type: "sftp-lstat", path: "/" }), /应答有误/);
    }
    worker.send({ type: "write", data: "still there" });
    await worker.shows("still there");
  });
}
