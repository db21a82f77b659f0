import { type ChildProcess, execFile, execFileSync, spawn, spawnSync } from "node:child_process";
import type { Readable } from "node:stream";
import { promisify } from "node:util";
import { waitUntil } from "./wait.ts";

export interface TestDisplay {
  /** As `DISPLAY` names it. */
  name: string;
  /** Types and clicks as a person would, by the arguments of xdotool. */
  input(...args: string[]): string;
  /** The ids of the visible windows that xdotool finds, for example with `--name` and an expression. */
  findWindows(...by: string[]): string[];
  /** Waits for such a window. The test's own process goes on meanwhile, as the window may need it. */
  waitForWindow(...by: string[]): Promise<string>;
  /** Types a text while the test goes on with something else. */
  typeMeanwhile(text: string): Promise<unknown>;
  /** As when the desktop starts late. */
  startWindowManager(): Promise<void>;
  /** Where a window lies with the frame around it. */
  frameOf(windowId: string): { x: number; y: number; width: number; height: number };
  /** Ends the screen with all that is on it, as a logout does. */
  end(): Promise<void>;
}

type Owner = { after(cleanup: () => unknown): void };

interface DisplayOptions {
  hasWindowManager?: boolean;
  /** The second one is that of XFCE, which gives a new window the place that the browser has first asked for. */
  windowManager?: "openbox" | "xfwm4";
  size?: string;
}

/** Starts a screen that nobody sees. It ends with the test. */
export async function startDisplay(
  t: Owner,
  { hasWindowManager = true, windowManager = "openbox", size = "1600x1000" }: DisplayOptions = {},
): Promise<TestDisplay> {
  // It chooses a free number itself, and writes it once it can be used. Without `-noreset` it starts anew whenever its
  // last client leaves, and refuses the one that is just connecting.
  const args = ["-displayfd", "3", "-screen", "0", `${size}x24`, "-nolisten", "tcp", "-noreset"];
  const server = spawn("Xvfb", args, { stdio: ["ignore", "ignore", "ignore", "pipe"] });
  t.after(() => end(server));
  const number = await firstText(server, server.stdio[3] as Readable);
  const name = `:${number.trim()}`;
  const env = { ...process.env, DISPLAY: name };
  const startWindowManager = () => (windowManager === "openbox" ? startOpenbox(t, env) : startXfwm(t, env));
  if (hasWindowManager) await startWindowManager();
  const findWindows = (...by: string[]): string[] => {
    const { stdout, stderr } = spawnSync("xdotool", ["search", "--onlyvisible", ...by], { env, encoding: "utf8" });
    if (stderr.includes("BadWindow")) return findWindows(...by); // another window has just closed
    return stdout.split("\n").filter(Boolean);
  };
  return {
    name,
    findWindows,
    startWindowManager,
    async waitForWindow(...by) {
      let id: string | undefined;
      await waitUntil(() => {
        [id] = findWindows(...by);
        return id;
      });
      return id as string;
    },
    input: (...args) => execFileSync("xdotool", args, { env, encoding: "utf8" }).trim(),
    end: () => end(server),
    typeMeanwhile: (text) => promisify(execFile)("xdotool", ["type", "--delay", "50", text], { env }),
    frameOf(windowId) {
      const ask = (program: string, ...args: string[]) =>
        execFileSync(program, ["-id", windowId, ...args], { env, encoding: "utf8" });
      const content = ask("xwininfo");
      const read = (label: string) => Number(new RegExp(`${label}: +(-?\\d+)`).exec(content)?.[1]);
      const widths = ask("xprop", "_NET_FRAME_EXTENTS").match(/\d+/g) ?? [];
      const [left = 0, right = 0, top = 0, bottom = 0] = widths.map(Number);
      return {
        x: read("Absolute upper-left X") - left,
        y: read("Absolute upper-left Y") - top,
        width: read("Width") + left + right,
        height: read("Height") + top + bottom,
      };
    },
  };
}

async function startOpenbox(t: Owner, env: NodeJS.ProcessEnv): Promise<void> {
  const manager = spawn("openbox", ["--startup", "echo ready"], { stdio: ["ignore", "pipe", "ignore"], env });
  t.after(() => end(manager));
  await firstText(manager, manager.stdout);
}

async function startXfwm(t: Owner, env: NodeJS.ProcessEnv): Promise<void> {
  // It reads its settings from a service on this bus.
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  t.after(() => end(bus));
  const DBUS_SESSION_BUS_ADDRESS = (await firstText(bus, bus.stdout)).trim();
  const options = { stdio: "ignore", env: { ...env, DBUS_SESSION_BUS_ADDRESS } } as const;
  const manager = spawn("xfwm4", ["--compositor=off"], options);
  t.after(() => end(manager));
  const readManager = () => execFileSync("xprop", ["-root", "_NET_SUPPORTING_WM_CHECK"], { env, encoding: "utf8" });
  await waitUntil(() => readManager().includes("# 0x"));
}

function firstText(program: ChildProcess, stream: Readable): Promise<string> {
  return new Promise((resolve, reject) => {
    program.on("error", reject);
    program.on("exit", (code) => reject(new Error(`${program.spawnfile} ended with ${code}`)));
    stream.setEncoding("utf8").once("data", resolve);
  });
}

export function end(program: ChildProcess): Promise<void> {
  return new Promise((resolve) => {
    if (program.exitCode !== null || program.signalCode !== null) return resolve();
    program.on("exit", () => resolve());
    program.kill("SIGKILL");
  });
}
