import { FIRST_START_VARIABLE } from "../first-start.ts";
import { startCommand } from "../program-layout.ts";
import { startDetached } from "../start-detached.ts";

/** A version that still runs after this time is kept: it may be waiting for the user to close a message box. */
const START_TIMEOUT_MS = 60_000;

/** Starts the installed version and returns its process id. Fails when it ends with an error before it has a window. */
export async function launchNewVersion(installDir: string): Promise<number | undefined> {
  const child = await startDetached(startCommand(installDir), {
    cwd: installDir,
    env: { ...process.env, [FIRST_START_VARIABLE]: "1" },
    stdio: ["ignore", "ignore", "ignore", "ipc"],
  });
  const { promise: processId, resolve, reject } = Promise.withResolvers<number | undefined>();
  const timer = setTimeout(resolve, START_TIMEOUT_MS, child.pid);
  child.once("message", () => resolve(child.pid));
  child.once("exit", (code, signal) => {
    // The user may have been quicker, and it has handed over to that instance.
    if (code === 0) resolve(undefined);
    else reject(new Error(`新版本无法启动（${signal ?? `退出码 ${code}`}）`));
  });
  try {
    return await processId;
  } finally {
    clearTimeout(timer);
    if (child.connected) child.disconnect();
  }
}
