import { execFile } from "node:child_process";
import { existsSync } from "node:fs";
import path from "node:path";
import { promisify } from "node:util";
import { findProgram } from "../../../desktop/find-program.ts";
import { installation } from "../../../desktop/installation.ts";
import { debugLog } from "../../utils/logs.ts";

const FILE_NAME = process.platform === "win32" ? "rclone.exe" : "rclone";
const OBSCURE_TIMEOUT_MS = 5000;

let rclonePath: string | undefined;

/** Returns the path of rclone. A copy beside the application has priority over one that is installed on the system. */
export function discover(): string | undefined {
  if (rclonePath && existsSync(rclonePath)) return rclonePath;
  const programDirectory = path.dirname(installation.executablePath);
  const candidates = [
    path.join(installation.resourcesDirectory, "bin", FILE_NAME),
    path.join(programDirectory, FILE_NAME),
    path.join(programDirectory, "tools", FILE_NAME),
  ];
  rclonePath = candidates.find(existsSync) ?? findProgram(FILE_NAME) ?? undefined;
  const news = rclonePath ? `Found binary at: ${rclonePath}` : `Binary not found. Searched: ${candidates.join(", ")}`;
  debugLog("rclone", news);
  return rclonePath;
}

export const isAvailable = (): boolean => discover() !== undefined;

/**
 * Returns the secret as rclone's configuration requires it. Anyone can reverse this form, so it must stay secret too.
 */
export async function obscurePassword(program: string, secret: string): Promise<string> {
  const options = { timeout: OBSCURE_TIMEOUT_MS, windowsHide: true };
  const running = promisify(execFile)(program, ["obscure", "-"], options);
  running.child.stdin?.on("error", () => {}).end(secret); // The exit code tells if rclone did not read it.
  return (await running).stdout.trim();
}
