import { type ChildProcess, type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";

/**
 * Starts a program that keeps running after this process exits. Fails with the system's error if it cannot be started.
 */
export async function startDetached(
  [program, ...args]: [program: string, ...args: string[]],
  options: SpawnOptions,
): Promise<ChildProcess> {
  const child = spawn(program, args, { detached: true, stdio: "ignore", windowsHide: true, ...options });
  await once(child, "spawn");
  child.unref();
  return child;
}
