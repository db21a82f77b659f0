import path from "node:path";

/**
 * An installation consists of the start script and the directory `app` beside it. All other files there belong to the
 * user.
 */
export const STARTER = process.platform === "win32" ? "Zyravik.cmd" : "zyravik";
export const APPLICATION = "app";
export const RUNTIME = path.join(APPLICATION, process.platform === "win32" ? "node.exe" : "node");
export const ENTRY = path.join(APPLICATION, "main", "app", "launch.js");
/** The previous version, which an update has renamed. The start script renames it back if `app` is missing. */
export const PREVIOUS_APPLICATION = "app.old";

/** The files that packaging creates in `resources/security`. */
export const SECURITY_FILES = {
  publicKey: "update-public-key.pem",
  build: "update-build.json",
  service: "service.json",
} as const;

/**
 * The command that starts the installation in a directory. On Windows it does not use the start script, which would
 * need a shell and would hide the process id of the application.
 */
export function startCommand(installDir: string): [program: string, ...args: string[]] {
  return process.platform === "win32"
    ? [path.join(installDir, RUNTIME), path.join(installDir, ENTRY)]
    : [path.join(installDir, STARTER)];
}
