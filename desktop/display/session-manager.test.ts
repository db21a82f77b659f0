import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import os from "node:os";
import test from "node:test";
import { createHome } from "../../tests/support/browser.ts";
import { end, startDisplay } from "../../tests/support/display.ts";
import { waitUntil } from "../../tests/support/wait.ts";
import { followDesktopSession } from "./session-manager.ts";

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
  /** Repeats it, because a session that is still starting refuses. */
  const logOutUntil = (condition: () => boolean) =>
    waitUntil(
      () => {
        if (condition()) return true;
        const logout = spawn("xfce4-session-logout", ["--logout"], { env, stdio: "ignore" });
        t.after(() => end(logout));
        return false;
      },
      { intervalMs: 1000 },
    );
  await logOutUntil(() => questions > 1);
  assert.equal(hasEnded, false);
  mayEnd = true;
  await logOutUntil(() => hasEnded);
});
