import assert from "node:assert/strict";
import { execFile, spawn } from "node:child_process";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import os from "node:os";
import path from "node:path";
import test, { type TestContext } from "node:test";
import { promisify } from "node:util";
import { createHome } from "../../tests/support/browser.ts";
import { end, startDisplay } from "../../tests/support/display.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { WINDOW_CLASS } from "../types.ts";
import { followDesktopSession } from "./session-manager.ts";

const run = promisify(execFile);

/**
 * Without this, the desktop starts all of its own programs, and refuses a logout until they are ready. Its agents would
 * outlive the test.
 */
const SMALL_SESSION = `<?xml version="1.0" encoding="UTF-8"?>
<channel name="xfce4-session" version="1.0">
  <property name="general" type="empty"><property name="FailsafeSessionName" type="string" value="Failsafe"/></property>
  <property name="startup" type="empty">
    <property name="ssh-agent" type="empty"><property name="enabled" type="bool" value="false"/></property>
    <property name="gpg-agent" type="empty"><property name="enabled" type="bool" value="false"/></property>
  </property>
  <property name="sessions" type="empty">
    <property name="Failsafe" type="empty">
      <property name="IsFailsafe" type="bool" value="true"/>
      <property name="Count" type="int" value="1"/>
      <property name="Client0_Command" type="array"><value type="string" value="true"/></property>
    </property>
  </property>
</channel>`;

function setSessionManager(t: TestContext, socketPath: string, home: string) {
  const { SESSION_MANAGER, XDG_RUNTIME_DIR } = process.env;
  t.after(() => Object.assign(process.env, { SESSION_MANAGER, XDG_RUNTIME_DIR }));
  Object.assign(process.env, { SESSION_MANAGER: `local/${os.hostname()}:${socketPath}`, XDG_RUNTIME_DIR: home });
}

test("a logout waits for the answer, which may keep the session", async (t) => {
  const display = await startDisplay(t, { hasWindowManager: false });
  const home = createHome(t);
  const configuration = path.join(home, "configuration");
  const settings = path.join(configuration, "xfce4/xfconf/xfce-perchannel-xml");
  mkdirSync(settings, { recursive: true });
  writeFileSync(path.join(settings, "xfce4-session.xml"), SMALL_SESSION);
  const env: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    DISPLAY: display.name,
    HOME: home,
    XDG_RUNTIME_DIR: home,
    XDG_CONFIG_DIRS: configuration,
  };
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    env,
    stdio: ["ignore", "pipe", "ignore"],
  });
  t.after(() => end(bus));
  env.DBUS_SESSION_BUS_ADDRESS = await new Promise((resolve) =>
    bus.stdout.once("data", (text) => resolve(`${text}`.trim())),
  );
  const session = spawn("xfce4-session", { env, stdio: "ignore" });
  t.after(() => end(session));
  const socket = `@/tmp/.ICE-unix/${session.pid}`;
  await waitUntil(() => readFileSync("/proc/net/unix", "utf8").includes(socket));

  setSessionManager(t, socket, home);
  let questions = 0;
  let mayEnd = false;
  /** The last answer before the session ended. */
  let endedAfter: boolean | undefined;
  let lastAnswer = false;
  const leave = followDesktopSession({
    mayEndSession: async () => {
      questions++;
      lastAnswer = mayEnd;
      return mayEnd;
    },
    onDisplayEnded: () => {
      endedAfter = lastAnswer;
    },
  });
  t.after(leave);
  const send = (object: string, ...call: string[]) =>
    run("dbus-send", ["--session", "--print-reply", "--dest=org.xfce.SessionManager", object, ...call], { env }).then(
      ({ stdout }) => stdout,
      () => "", // it refuses a logout while it starts, and until the last one has been put off
    );
  const logOut = async () =>
    (await send("/org/xfce/SessionManager", "org.xfce.Session.Manager.Logout", "boolean:false", "boolean:false")) !==
    "";
  let client = "";
  // Until the program has registered, a logout does not concern it.
  await waitUntil(async () => {
    const clients = await send("/org/xfce/SessionManager", "org.xfce.Session.Manager.ListClients");
    [client = ""] = /\/org\/xfce\/SessionClients\/\w+/.exec(clients) ?? [];
    return client && (await send(client, "org.xfce.Session.Client.GetState")).includes("uint32 0");
  });
  assert.ok((await send(client, "org.xfce.Session.Client.GetAllSmProperties")).includes(WINDOW_CLASS));
  for (let round = 1; round <= 2; round++) {
    const asked = questions;
    // Whoever clicks twice logs out twice.
    await waitUntil(async () => (await Promise.all([logOut(), logOut()])).includes(true), { intervalMs: 200 });
    await waitUntil(() => questions > asked);
  }
  mayEnd = true;
  // The second click may have been a logout of its own, which now ends the session.
  await waitUntil(async () => endedAfter !== undefined || (await logOut()), { intervalMs: 200 });
  await waitUntil(() => endedAfter !== undefined);
  assert.equal(endedAfter, true);
});

/**
 * Behaves as the session manager of Xfce towards one program: an announcement makes it forget what the program has
 * asked for, and it cuts off a program that answers out of turn. It announces a second logout after as many of the
 * program's messages about the first. As under GNOME and MATE, each answer is followed by a save request of an invalid
 * type.
 */
async function startManager(
  t: TestContext,
  socketPath: string,
  { repeatAfter = Number.POSITIVE_INFINITY, cancelsQuestion = false },
) {
  const client = { state: "new", keepsSession: false };
  let messages = 0;
  const server = createServer((socket) => {
    const answers: number[] = [];
    const answer = (...header: number[]) => answers.push(...header, 0, 0, 0, 0);
    const requestSave = (type: number, isEnding: number, mayAsk: number) =>
      answers.push(1, 3, 0, 0, 1, 0, 0, 0, type, isEnding, mayAsk, 0, 0, 0, 0, 0);
    const announce = () => {
      client.state = "saving";
      requestSave(2, 1, 2);
    };
    const move = (from: string, to: string) => {
      client.state = client.state === from ? to : "cut off";
    };
    const handlers: Record<string, (detail: number) => void> = {
      "0 2": () => answer(0, 6, 0, 0),
      "0 7": () => answer(0, 8, 0, 1),
      "0 9": () => answer(0, 10, 0, 0),
      "1 1": announce,
      "1 5": () => {
        move("saving", "interacting");
        answer(1, 6, 0, 0);
        if (cancelsQuestion) answer(1, 10, 0, 0);
      },
      "1 7": (detail) => {
        move("interacting", "saving");
        client.keepsSession = detail === 1;
      },
      "1 8": () => {
        move("saving", "answered");
        requestSave(255, 0, 0);
        answer(0, 9, 0, 0);
      },
      "0 10": () => move("answered", "saved"),
    };
    socket.on("data", (data: Buffer) => {
      for (let at = 0; at < data.length; at += 8 + 8 * data.readUInt32LE(at + 4)) {
        const [protocol, kind, detail = 0] = data.subarray(at);
        const handle = handlers[`${protocol} ${kind}`];
        if (!handle) continue;
        handle(detail);
        if (client.state !== "new" && messages++ === repeatAfter) announce();
      }
      socket.write(Buffer.from(answers.splice(0)));
    });
  });
  t.after(() => server.close());
  await new Promise<void>((resolve) => server.listen(socketPath, resolve));
  return client;
}

for (const [repeatAfter, moment] of [
  "at once",
  "after a ping",
  "before the question",
  "during the question",
].entries()) {
  test(`a second logout that is announced ${moment} is answered along with the first`, async (t) => {
    const home = createHome(t);
    const socketPath = path.join(home, "manager");
    const client = await startManager(t, socketPath, { repeatAfter });
    setSessionManager(t, socketPath, home);
    let questions = 0;
    const leave = followDesktopSession({
      mayEndSession: async () => {
        questions++;
        return false;
      },
    });
    t.after(leave);
    await waitUntil(() => ["saved", "cut off"].includes(client.state));
    assert.deepEqual({ ...client, questions }, { state: "saved", keepsSession: true, questions: 1 });
  });
}

test("when the desktop cancels the logout, the user's question is taken back", async (t) => {
  const home = createHome(t);
  const socketPath = path.join(home, "manager");
  const client = await startManager(t, socketPath, { cancelsQuestion: true });
  setSessionManager(t, socketPath, home);
  const leave = followDesktopSession({
    mayEndSession: (withdrawn) =>
      new Promise((resolve) => withdrawn.addEventListener("abort", () => resolve(false), { once: true })),
  });
  t.after(leave);
  await waitUntil(() => ["saved", "cut off"].includes(client.state));
  assert.deepEqual(client, { state: "saved", keepsSession: false });
});
