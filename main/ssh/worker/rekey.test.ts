import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { after, describe, test } from "node:test";
import ssh2, { type Connection } from "ssh2";
import { startHostileServer } from "../../../tests/support/hostile-server.ts";
import { startSshServer } from "../../../tests/support/ssh-server.ts";
import { SshWorker } from "../../../tests/support/ssh-worker.ts";

describe("a server that renews the encryption keys often", { concurrency: 4 }, async () => {
  after(() => {
    const renewals = server.log().match(/SSH2_MSG_KEXINIT received/g)?.length ?? 0;
    assert.ok(renewals > 20, `The keys were renewed only ${renewals} times`);
  });
  const server = await startSshServer({ after }, { config: ["RekeyLimit 512K", "LogLevel DEBUG1"] });
  const echo = createServer({ allowHalfOpen: true }, (socket) => socket.pipe(socket)).listen(0, "127.0.0.1");
  after(() => echo.close());
  await once(echo, "listening");
  const { port: echoPort } = echo.address() as AddressInfo;

  for (const [cipher, hmac, compression] of [
    ["aes128-gcm@openssh.com"],
    ["chacha20-poly1305@openssh.com"],
    ["aes128-ctr", "hmac-sha2-256-etm@openssh.com"],
    ["aes256-ctr", "hmac-sha2-256", true],
  ] as const) {
    test(`loses nothing that is forwarded or typed meanwhile with ${cipher}`, async (t) => {
      const algorithms = { cipher: [cipher], ...(hmac && { hmac: [hmac] }) };
      const worker = await SshWorker.connect(t, { ...server.connection({ compression }), algorithms });
      worker.send({ type: "write", data: 'read -s -n 300 secret; echo "<$secret>"\r' });
      await worker.shows("echo");
      const content = randomBytes(2_000_000);
      const id = worker.newId();
      worker.send({ type: "forwardOut", id, host: "127.0.0.1", port: echoPort });
      await worker.next("forwardOut-ready");
      worker.send({ type: "forwardOut-data", id, data: new Uint8Array(content) });
      const received: Uint8Array[] = [];
      let length = 0;
      for (let typed = 0; length < content.length; ) {
        const message = await worker.next("forwardOut-data", "closed");
        assert.ok(message.type === "forwardOut-data", JSON.stringify(message));
        received.push(message.data);
        length += message.data.length;
        // While the terminal does not echo, the server answers each key with an "ignore" packet.
        for (; typed < (length / content.length) * 300; typed++) {
          worker.send({ type: "write", data: String(typed % 10) });
        }
      }
      assert.ok(Buffer.concat(received).equals(content));
      await worker.shows(`<${"0123456789".repeat(30)}>`);
    });
  }
});

test("a server that shows another key of its own when it renews the others is left without a question", async (t) => {
  let client: (Connection & { _protocol?: { _hostKeys: Record<string, unknown[]> } }) | undefined;
  const config = await startHostileServer(t, {
    connected: (connection) => {
      client = connection;
    },
  });
  const worker = await SshWorker.connect(t, config);
  client?.rekey();
  worker.send({ type: "write", data: "still there" });
  await worker.shows("still there");

  assert.ok(client?._protocol);
  const { private: privateKey } = ssh2.utils.generateKeyPairSync("ed25519");
  client._protocol._hostKeys["ssh-ed25519"] = [ssh2.utils.parseKey(privateKey)];
  client.rekey();
  const { type, ...end } = await worker.next("closed", "host-key-verify");
  assert.equal(type, "closed");
  assert.match(JSON.stringify(end), /the server's key has changed/);
});
