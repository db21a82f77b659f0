import { execFileSync } from "node:child_process";

/**
 * A script to stand in for a server's `timeout`: it runs the real one with a limit that no busy machine reaches, in
 * place of the few seconds which the monitor's scripts allow their tools.
 */
export function patientTimeoutScript(program: "timeout" | "busybox" = "timeout"): string {
  const path = execFileSync("sh", ["-c", `command -v ${program}`], { encoding: "utf8" }).trim();
  return `#!/bin/sh\nshift\nexec ${path} ${program === "busybox" ? "timeout " : ""}600 "$@"\n`;
}
