import os from "node:os";
import path from "node:path";
import { type Command, forThisSystem } from "./by-system.ts";
import { powershell } from "./powershell.ts";
import { runProgram } from "./run-program.ts";

/** The directory in which the system expects this application's data. */
export function userDataDirectory(): string {
  const home = os.homedir();
  return path.join(
    forThisSystem({
      win32: process.env.APPDATA ?? path.join(home, "AppData", "Roaming"),
      darwin: path.join(home, "Library", "Application Support"),
      linux: process.env.XDG_CONFIG_HOME || path.join(home, ".config"),
    }),
    "Zyravik",
  );
}

/** The folder that the system shows as the desktop. Its name depends on the language, and it may lie anywhere. */
export async function desktopDirectory(): Promise<string> {
  const { program, args } = forThisSystem<Command>({
    win32: powershell("[Environment]::GetFolderPath('Desktop')"),
    darwin: { program: "", args: [] },
    linux: { program: "xdg-user-dir", args: ["DESKTOP"] },
  });
  const result = program ? await runProgram(program, args).catch(() => undefined) : undefined;
  return result?.output.trim() || path.join(os.homedir(), "Desktop");
}
