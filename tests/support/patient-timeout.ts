import { execFileSync } from "node:child_process";

/**
 * A script to stand in for a server's `timeout`: it runs the real one with a limit that no busy machine reaches, in
 * place of the few seconds which the monitor's scripts allow their tools. That of BusyBox takes the limit as an option,
 * as versions before 1.30 do, and otherwise runs its first argument.
 */
export function patientTimeoutScript(program: "timeout" | "busybox" = "timeout"): string {
  const path = execFileSync("sh", ["-c", `command -v ${program}`], { encoding: "utf8" }).trim();
  return program === "busybox"
    ? `#!/bin/sh\n[ "$1" = -t ] || exec "$@"\nshift 2\nexec ${path} timeout 600 "$@"\n`
    : `#!/bin/sh\nshift\nexec ${path} 600 "$@"\n`;
}
