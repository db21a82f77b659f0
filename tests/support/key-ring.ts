import { type ChildProcess, spawn } from "node:child_process";
import type { Owner } from "./browser.ts";
import { end, type TestDisplay } from "./display.ts";
import { createOrdinaryAccount } from "./ordinary-account.ts";
import { waitUntil } from "./wait.ts";

const PASSWORD = "password of the key ring";

export interface TestKeyRing {
  /** What the application needs to find it. */
  environment: Record<string, string>;
  /** As it is after a login without a password. It then asks for that in a window of its own. */
  lock(): Promise<void>;
  /** How often it has asked since it was locked. */
  questions(): number;
  /** Types its password; without one, dismisses the question. */
  answer(answer: "password" | "cancel"): Promise<void>;
}

/** The key ring of a real desktop, for the account whose home this is. */
export async function startKeyRing(t: Owner, home: string, display: TestDisplay): Promise<TestKeyRing> {
  const account = createOrdinaryAccount(home, import.meta.dirname);
  const environment: Record<string, string> = {};
  const run = (program: string, ...args: string[]) => {
    const [command, ...commandArgs] = account.command(program, ...args);
    const child = spawn(command, commandArgs, {
      stdio: ["pipe", "pipe", "ignore"],
      env: {
        PATH: process.env.PATH,
        DISPLAY: display.name,
        HOME: home,
        TMPDIR: home,
        XDG_RUNTIME_DIR: account.runtimeDirectory,
        ...environment,
      },
    });
    t.after(() => end(child));
    return child;
  };
  const startDaemon = async (...args: string[]) => {
    const daemon = run("gnome-keyring-daemon", "--foreground", "--components=secrets", ...args);
    daemon.stdin.end(PASSWORD);
    const isThere = "org.freedesktop.DBus.NameHasOwner string:org.freedesktop.secrets";
    const question = ["--session", "--print-reply", "--dest=org.freedesktop.DBus", "/", ...isThere.split(" ")];
    await waitUntil(async () => (await outputOf(run("dbus-send", ...question))).includes("true"));
    return daemon;
  };

  const bus = run("dbus-daemon", "--session", "--nofork", "--print-address");
  environment.DBUS_SESSION_BUS_ADDRESS = await new Promise((resolve, reject) => {
    bus.on("error", reject);
    bus.stdout.once("data", (text) => resolve(String(text).trim()));
  });
  let daemon = await startDaemon("--unlock");
  let prompts = "";
  return {
    environment,
    async lock() {
      await end(daemon);
      const monitor = run("dbus-monitor", "--session", "interface=org.freedesktop.Secret.Prompt,member=Prompt");
      monitor.stdout.on("data", (text) => {
        prompts += text;
      });
      await waitUntil(() => prompts !== "");
      daemon = await startDaemon();
    },
    questions: () => prompts.split("member=Prompt").length - 1,
    async answer(answer) {
      const window = await display.waitForWindow("--name", "^Unlock Login Keyring$");
      display.input("windowactivate", "--sync", window);
      if (answer === "password") display.input("type", PASSWORD);
      display.input("key", answer === "password" ? "Return" : "Escape");
    },
  };
}

async function outputOf(program: ChildProcess): Promise<string> {
  let output = "";
  program.stdout?.on("data", (text) => {
    output += text;
  });
  await new Promise((resolve) => program.on("close", resolve));
  return output;
}
