import type { ChildProcess } from "node:child_process";
import { setTimeout as sleep } from "node:timers/promises";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { EMPTY_WINDOW_EXIT_CODE, FIRST_START_VARIABLE } from "../first-start.ts";
import { startCommand } from "../program-layout.ts";
import { startDetached } from "../start-detached.ts";

/**
 * How long the installer waits without a message from the new version. It is longer than the new version itself takes
 * to detect an empty window.
 */
const START_TIMEOUT_MS = 180_000;
const END_TIMEOUT_MS = 10_000;

/**
 * Starts the installed version, and returns its process id once its window has rendered and reached the core. If that
 * does not happen, the process is ended and this fails.
 */
export async function launchNewVersion(installDir: string): Promise<number | undefined> {
  const child = await startDetached(startCommand(installDir), {
    cwd: installDir,
    env: { ...process.env, [FIRST_START_VARIABLE]: "1" },
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  const { promise: processId, resolve, reject } = Promise.withResolvers<number | undefined>();
  const timer = setTimeout(() => reject(coreFailure("新版本没有显示窗口")), START_TIMEOUT_MS);
  child.on("message", (message) => {
    if (message === "started") resolve(child.pid);
    else timer.refresh(); // the user is being asked something
  });
  child.once("exit", (code, signal) => {
    // The user may already have started the application. The new process then hands over to that instance and exits.
    if (code === 0) resolve(undefined);
    else if (code === EMPTY_WINDOW_EXIT_CODE) reject(coreFailure("新版本没有显示窗口"));
    else reject(coreFailure("新版本无法启动（{}）", { values: [signal ?? `退出码 ${code}`] }));
  });
  try {
    return await processId;
  } catch (error) {
    await end(child);
    throw error;
  } finally {
    clearTimeout(timer);
    if (child.connected) child.disconnect();
  }
}

async function end(child: ChildProcess): Promise<void> {
  const hasEnded = () => child.exitCode !== null || child.signalCode !== null;
  if (hasEnded()) return;
  const exit = new Promise((resolve) => child.once("exit", resolve));
  child.kill();
  await Promise.race([exit, sleep(END_TIMEOUT_MS)]);
  if (!hasEnded()) child.kill("SIGKILL");
}
