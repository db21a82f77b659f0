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

/** Where rclone is. A copy that the user has put beside the application wins over the system's. */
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

/** The form in which a configuration holds a secret. Anyone can reverse it, so it is a secret too. */
export async function obscurePassword(program: string, secret: string): Promise<string> {
  const options = { timeout: OBSCURE_TIMEOUT_MS, windowsHide: true };
  const running = promisify(execFile)(program, ["obscure", "-"], options);
  running.child.stdin?.on("error", () => {}).end(secret); // The exit code reports a program that did not read.
  return (await running).stdout.trim();
}
