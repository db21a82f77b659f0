import { type ChildProcess, spawn } from "node:child_process";

const COMMAND_TIMEOUT_MS = 5000;

/** Runs a system program without a window and waits until it exits. Fails with the program's error output. */
export async function runCommand(command: string, args: string[]): Promise<void> {
  const program = spawn(command, args, {
    windowsHide: true,
    timeout: COMMAND_TIMEOUT_MS,
    stdio: ["ignore", "ignore", "pipe"],
  });
  let complaint = "";
  program.stderr.setEncoding("utf8").on("data", (text: string) => {
    complaint += text;
  });
  const code = await new Promise<number | null>((resolve, reject) => {
    program.once("error", reject);
    program.once("close", resolve);
  });
  if (code !== 0) throw new Error(complaint.trim() || `${command} exited with code ${code}`);
}

/** Starts a program that keeps running after this process exits. Completes when it has started. */
export async function startProgram(command: string, args: string[]): Promise<ChildProcess> {
  const program = spawn(command, args, { detached: true, stdio: "ignore" });
  await new Promise<void>((resolve, reject) => {
    program.once("error", reject);
    program.once("spawn", resolve);
  });
  program.unref();
  return program;
}
