import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { after, describe, test } from "node:test";
import type { ConnectionConfig, JumpHostConfig } from "../../../bridge/records/connections.ts";
import { startSocksProxy } from "../../../tests/support/socks-proxy.ts";
import { startSshAgent } from "../../../tests/support/ssh-agent.ts";
import { type SshServer, startSshServer } from "../../../tests/support/ssh-server.ts";
import { SshWorker } from "../../../tests/support/ssh-worker.ts";
import { authentication } from "./authentication.ts";
import { openLink } from "./link.ts";

const server = await startSshServer({ after });
const plainKey = server.createKey();
const lockedKey = server.createKey({ passphrase: "芝麻" });

const byKey = ({ privateKey }: { privateKey: string }, passphrase = ""): Partial<ConnectionConfig> => ({
  authMethod: "publickey",
  password: "",
  privateKey,
  passphrase,
});

describe("logging in", { concurrency: 4 }, () => {
  for (const [name, login] of [
    ["a password", {}],
    ["answers to prompts", { authMethod: "keyboard-interactive" }],
    ["an Ed25519 key", byKey(plainKey)],
    ["an ECDSA key", byKey(server.createKey({ type: "ecdsa" }))],
    ["an RSA key in PKCS#8", byKey(server.createKey({ type: "rsa", format: "PKCS8" }))],
    ["a key with a pass phrase", byKey(lockedKey, "芝麻")],
  ] satisfies [string, Partial<ConnectionConfig>][]) {
    test(`with ${name}`, async (t) => {
      await SshWorker.connect(t, server.connection(login));
    });
  }

  test("with the agent, which is forwarded to the server when that is wanted", async (t) => {
    const { socketPath } = await startSshAgent(t, [plainKey.path]);
    const config = server.connection({ useAgent: true, password: "", agentForward: true });
    const worker = await SshWorker.connect(t, config, { SSH_AUTH_SOCK: socketPath });
    worker.send({ type: "write", data: "ssh-add -l\r" });
    await worker.shows("(ED25519)");
  });

  test("without an agent to forward there is a shell all the same", async (t) => {
    await SshWorker.connect(t, server.connection({ agentForward: true }));
  });

  test("at a server that asks for the password in its own way", async (t) => {
    const strict = await startSshServer(t, { config: ["PasswordAuthentication no"] });
    await SshWorker.connect(t, strict.connection());
  });

  for (const methods of [
    "publickey,password",
    "publickey,keyboard-interactive",
    "password,publickey",
    "keyboard-interactive,publickey",
    "publickey,publickey,password",
  ]) {
    test(`at a server that wants ${methods}`, async (t) => {
      const strict = await startSshServer(t, { config: [`AuthenticationMethods ${methods}`, "MaxAuthTries 3"] });
      const { password } = strict;
      const keys = (["rsa", ...Array(3).fill("ed25519")] as const).map((type) => strict.createKey({ type }));
      const [key = plainKey] = keys;
      const { socketPath } = await startSshAgent(
        t,
        keys.map(({ path }) => path),
      );
      const logins = [
        { useAgent: true, password },
        { ...byKey(key), password },
        // The user was asked for the password after the key alone had been refused.
        { ...byKey(key), password, authMethod: "password" },
      ] satisfies Partial<ConnectionConfig>[];
      const needsAgent = methods.startsWith("publickey,publickey");
      const environment = { SSH_AUTH_SOCK: socketPath };
      const tried = needsAgent ? logins.slice(0, 1) : logins;
      await Promise.all(tried.map((login) => SshWorker.connect(t, strict.connection(login), environment)));
    });
  }

  const refused = /^All configured authentication methods failed$/;
  for (const [name, login, text] of [
    ["a wrong password", { password: "wrong" }, refused],
    ["a missing password", { password: "" }, refused],
    ["a wrong answer", { authMethod: "keyboard-interactive", password: "wrong" }, refused],
    ["an empty answer", { authMethod: "keyboard-interactive", password: "" }, refused],
    ["a wrong pass phrase", byKey(lockedKey, "wrong"), /publickey.*wrong passphrase/],
    ["a text that is no key", byKey({ privateKey: "nothing" }), /publickey.*Unable to parse private key/],
  ] satisfies [string, Partial<ConnectionConfig>, RegExp][]) {
    test(`${name} is named`, async (t) => {
      const worker = new SshWorker(t, server.connection(login));
      const { error, kind } = await worker.next("error");
      assert.match(error, text);
      assert.equal(kind === "authentication", text === refused);
    });
  }

  test("a wrong password is named as well by a server that hangs up on it", async (t) => {
    const strict = await startSshServer(t, { config: ["MaxAuthTries 1"] });
    const worker = new SshWorker(t, strict.connection({ password: "wrong" }));
    const { error, kind } = await worker.next("error");
    assert.match(error, /^Authentication failed: /);
    assert.equal(kind, "authentication");
  });

  test("a wrong password is offered once, since servers lock accounts", async (t) => {
    const strict = await startSshServer(t);
    await new SshWorker(t, strict.connection({ password: "wrong" })).next("error");
    assert.equal(strict.log().match(/Failed/g)?.length, 1);
  });
});

test("the password answers the first hidden question, and no other", () => {
  const answers: string[][] = [];
  const account = { username: "tester", authMethod: "keyboard-interactive", password: "secret" } as const;
  authentication(account)(["keyboard-interactive"], false, (method) => {
    assert.ok(typeof method === "object" && method.type === "keyboard-interactive");
    for (const echoes of [[true], [], [true, false, false], [false]]) {
      const prompts = echoes.map((echo) => ({ prompt: "?", echo }));
      method.prompt("", "", "", prompts, (given) => answers.push(given));
    }
  });
  assert.deepEqual(answers, [[""], [], ["", "secret", ""], [""]]);
});

describe("the way to the server", { concurrency: 4 }, () => {
  const jumpHost = (through: SshServer, changes: Partial<JumpHostConfig> = {}): JumpHostConfig => {
    const { host, port, username, authMethod, password = "" } = through.connection();
    return { host, port, username, authMethod, password, ...changes };
  };

  test("every unknown key is asked about under its own address, before anything secret is sent", async (t) => {
    const route = await Promise.all([startSshServer(t), startSshServer(t), startSshServer(t), startSshServer(t)]);
    const [target, ...hops] = route.toReversed() as [SshServer, ...SshServer[]];
    const worker = new SshWorker(t, target.connection({ knownHosts: [], proxyJump: hops.map((hop) => jumpHost(hop)) }));
    for (const hop of [...hops, target]) {
      const question = await worker.next("host-key-verify", "error");
      const [{ hash, acceptedAt: _, ...known } = {}] = hop.knownHosts;
      assert.deepEqual(question, { type: "host-key-verify", hostHash: hash, ...known });
      assert.doesNotMatch(hop.log(), /Accepted/);
      worker.send({ type: "host-key-response", accept: true });
    }
    await worker.next("connected");
    assert.match(
      await worker.request({ type: "exec", cmd: 'echo "$SSH_CONNECTION"' }),
      new RegExp(` ${target.port}$`, "m"),
    );
  });

  test("a refused key ends the attempt without a login", async (t) => {
    const hop = await startSshServer(t);
    const worker = new SshWorker(t, server.connection({ proxyJump: [jumpHost(hop)] }));
    await worker.next("host-key-verify");
    worker.send({ type: "host-key-response", accept: false });
    assert.match((await worker.next("error")).error, new RegExp(`not verify host key of 127.0.0.1:${hop.port}`));
    assert.doesNotMatch(hop.log(), /Accepted|Failed/);
  });

  test("a failure on the way names the host that it came from", async (t) => {
    const hop = await startSshServer(t);
    const knownHosts = [...hop.knownHosts, ...server.knownHosts];
    for (const [changes, port, reason] of [
      [{ password: "wrong" }, server.port, `authentication methods failed.*:${hop.port}`],
      [{}, 1, "Connection refused.*:1\\)$"],
    ] as const) {
      const worker = new SshWorker(t, server.connection({ port, knownHosts, proxyJump: [jumpHost(hop, changes)] }));
      const { error, kind } = await worker.next("error");
      assert.match(error, new RegExp(reason));
      assert.notEqual(kind, "authentication", "another password for the server would not help");
    }
  });

  test("a proxy with a login leads to the first jump host", async (t) => {
    const hop = await startSshServer(t);
    const login = { username: "代理", password: "p@ss:word" };
    const { host, port, targets } = await startSocksProxy(t, login);
    const config = server.connection({
      knownHosts: [...hop.knownHosts, ...server.knownHosts],
      proxy: { type: "socks5", host, port, ...login },
      proxyJump: [jumpHost(hop, { host: "localhost" })],
    });
    const worker = new SshWorker(t, config);
    assert.equal((await worker.next("host-key-verify")).host, "localhost");
    worker.send({ type: "host-key-response", accept: true });
    await worker.next("connected");
    assert.deepEqual(targets, [`localhost:${hop.port}`]);

    const refused = new SshWorker(t, {
      ...config,
      proxy: { type: "socks5", host, port, username: "x", password: "y" },
    });
    assert.match((await refused.next("error")).error, /Authentication failed/);
  });

  test("a proxy that says nothing is given up like a server", async (t) => {
    const silent = createServer(() => {}).listen(0, "127.0.0.1");
    t.after(() => silent.close());
    await once(silent, "listening");
    const { port } = silent.address() as AddressInfo;
    const proxy = { type: "socks5", host: "127.0.0.1", port } as const;
    const worker = new SshWorker(t, server.connection({ proxy, connectTimeout: 1000 }));
    assert.match((await worker.next("error")).error, /^connect ETIMEDOUT/);
  });

  test("algorithms are offered in the user's order", async (t) => {
    const debugging = await startSshServer(t, { config: ["LogLevel DEBUG2"] });
    const algorithms = { cipher: ["unheard-of", "aes256-ctr", "aes128-ctr"], kex: ["ecdh-sha2-nistp256"], hmac: [] };
    await SshWorker.connect(t, { ...debugging.connection({ compression: true }), algorithms });
    assert.match(debugging.log(), /kex: algorithm: ecdh-sha2-nistp256/);
    assert.match(debugging.log(), /client->server cipher: aes256-ctr .*compression: zlib@openssh.com/);

    const impossible = new SshWorker(t, { ...debugging.connection(), algorithms: { cipher: ["unheard-of"] } });
    assert.match((await impossible.next("error")).error, /no matching cipher/);
  });

  test("a port where nobody listens is refused in the system's words", async (t) => {
    const gone = await startSshServer(t);
    await gone.stop();
    for (const host of ["127.0.0.1", "localhost"]) {
      const worker = new SshWorker(t, gone.connection({ host }));
      assert.match((await worker.next("error")).error, /connect ECONNREFUSED/);
    }
  });
});

test("an answer about a key holds also when the server has hung up meanwhile", async (t) => {
  const sockets: Socket[] = [];
  const relay = createServer((near) => {
    sockets.push(near);
    near.pipe(connect(server.port, server.host)).pipe(near);
  }).listen(0, "127.0.0.1");
  t.after(() => relay.close());
  await once(relay, "listening");
  const { port } = relay.address() as AddressInfo;
  for (const [isAccepted, outcome] of [
    [true, "connected"],
    [false, "error"],
  ] as const) {
    const worker = new SshWorker(t, server.connection({ port, knownHosts: [] }));
    await worker.next("host-key-verify");
    const socket = sockets.at(-1);
    socket?.end();
    await once(socket as Socket, "close"); // Now the worker has closed the connection too.
    worker.send({ type: "host-key-response", accept: isAccepted });
    const message = await worker.next("connected", "error");
    assert.equal(message.type, outcome);
    if (message.type === "error") assert.match(message.error, /could not verify host key/);
  }
});

test("a server that does not answer is given up, but not while the user thinks about its key", async (t) => {
  const silent = createServer().listen(0, "127.0.0.1");
  t.after(() => silent.close());
  await once(silent, "listening");
  const { port } = silent.address() as AddressInfo;
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const options = {
    confirmHostKey: async () => {
      t.mock.timers.tick(3_600_000);
      return true;
    },
    signal: new AbortController().signal,
  };

  const attempt = openLink(server.connection({ port, connectTimeout: 30_000 }), options);
  const [socket] = await once(silent, "connection");
  await once(socket, "data"); // From now on, the worker waits for the server.
  t.mock.timers.tick(30_000);
  await assert.rejects(attempt, { message: "Timed out while waiting for handshake" });

  const link = await openLink(server.connection({ knownHosts: [] }), options);
  link.end();
  await link.closed;
});
