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
