import { spawn } from "node:child_process";

export const FORMER_PROCESS_VARIABLE = "ZYRAVIK_FORMER_PROCESS";

/** Starts the application again, with the same arguments, as soon as this process has ended. */
export function restartAtExit(): void {
  process.once("exit", () => {
    const args = [...process.execArgv, ...process.argv.slice(1)];
    const env = { ...process.env, [FORMER_PROCESS_VARIABLE]: String(process.pid) };
    spawn(process.execPath, args, { detached: true, stdio: "ignore", env }).unref();
  });
}
