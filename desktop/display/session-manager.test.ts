import assert from "node:assert/strict";
import { execFile, spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import os from "node:os";
import test from "node:test";
import { promisify } from "node:util";
import { createHome } from "../../tests/support/browser.ts";
import { end, startDisplay } from "../../tests/support/display.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { followDesktopSession } from "./session-manager.ts";

const run = promisify(execFile);

test("a logout waits for the answer, which may keep the session", async (t) => {
  const display = await startDisplay(t, { hasWindowManager: false });
  const home = createHome(t);
  const env: NodeJS.ProcessEnv = {
    PATH: process.env.PATH,
    DISPLAY: display.name,
    HOME: home,
    XDG_RUNTIME_DIR: home,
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

  const { SESSION_MANAGER, XDG_RUNTIME_DIR } = process.env;
  t.after(() => Object.assign(process.env, { SESSION_MANAGER, XDG_RUNTIME_DIR }));
  Object.assign(process.env, { SESSION_MANAGER: `local/${os.hostname()}:${socket}`, XDG_RUNTIME_DIR: home });
  let questions = 0;
  let mayEnd = false;
  let hasEnded = false;
  const leave = followDesktopSession({
    mayEndSession: async () => {
      questions++;
      return mayEnd;
    },
    onDisplayEnded: () => {
      hasEnded = true;
    },
  });
  t.after(leave);
  const manager = ["--session", "--print-reply", "--dest=org.xfce.SessionManager", "/org/xfce/SessionManager"];
  const logOut = () =>
    run("dbus-send", [...manager, "org.xfce.Session.Manager.Logout", "boolean:false", "boolean:false"], { env }).then(
      () => true,
      () => false, // it refuses while it starts, and until the last logout has been put off
    );
  for (let round = 1; round <= 2; round++) {
    const asked = questions;
    // Whoever clicks twice logs out twice.
    await waitUntil(async () => (await Promise.all([logOut(), logOut()])).includes(true), { intervalMs: 200 });
    await waitUntil(() => questions > asked);
  }
  assert.equal(hasEnded, false);
  mayEnd = true;
  await waitUntil(logOut, { intervalMs: 200 });
  await waitUntil(() => hasEnded);
});
