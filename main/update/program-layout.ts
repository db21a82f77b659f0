import path from "node:path";

/** An installation is the starter and the folder `app` beside it. Whatever else lies there is the user's. */
export const STARTER = process.platform === "win32" ? "Zyravik.cmd" : "zyravik";
export const APPLICATION = "app";
export const RUNTIME = path.join(APPLICATION, process.platform === "win32" ? "node.exe" : "node");
export const ENTRY = path.join(APPLICATION, "main", "app", "launch.js");
/** The application that an update has moved aside. The starter moves it back when `app` is missing. */
export const PREVIOUS_APPLICATION = "app.old";

/** What packaging puts into `resources/security`. */
export const SECURITY_FILES = {
  publicKey: "update-public-key.pem",
  build: "update-build.json",
  service: "service.json",
} as const;

/** What starts the installation in a folder. The Windows starter would need a shell, and hides the process's id. */
export function startCommand(installDir: string): [program: string, ...args: string[]] {
  return process.platform === "win32"
    ? [path.join(installDir, RUNTIME), path.join(installDir, ENTRY)]
    : [path.join(installDir, STARTER)];
}
