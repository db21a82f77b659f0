import { chmodSync, writeFileSync } from "node:fs";
import path from "node:path";
import { APPLICATION, ENTRY, PREVIOUS_APPLICATION, RUNTIME, STARTER } from "../../main/update/program-layout.ts";

// An update that is cut off between its two renames leaves only the previous application, which both starters put back.
const WINDOWS_STARTER = [
  `@if not exist "%~dp0${APPLICATION}\\" ren "%~dp0${PREVIOUS_APPLICATION}" ${APPLICATION}`,
  `@start "" /b "%~dp0${RUNTIME}" "%~dp0${ENTRY}" %*`,
  "",
].join("\r\n");

const SHELL_STARTER = `#!/bin/sh
folder=$(dirname "$(readlink -f "$0")")
[ -d "$folder/${APPLICATION}" ] || mv "$folder/${PREVIOUS_APPLICATION}" "$folder/${APPLICATION}"
exec "$folder/${RUNTIME}" "$folder/${ENTRY}" "$@"
`;

/** Writes the program that the user starts. */
export function writeStarter(installDir: string): void {
  const starter = path.join(installDir, STARTER);
  writeFileSync(starter, process.platform === "win32" ? WINDOWS_STARTER : SHELL_STARTER);
  chmodSync(starter, 0o755);
}
