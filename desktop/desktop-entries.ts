import { chmod, mkdir, readFile, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { installation } from "./installation.ts";
import { powershell } from "./powershell.ts";
import { runProgram } from "./run-program.ts";
import { WINDOW_CLASS } from "./types.ts";
import { desktopDirectory } from "./user-directories.ts";

const APPLICATION_ICON = path.join(installation.resourcesDirectory, "icons", "icon");

export async function createDesktopShortcut(): Promise<void> {
  if (process.platform === "win32") {
    // The program is a batch file. Window style 7 starts it with its console window minimised.
    const script = `$folder = [Environment]::GetFolderPath('Desktop');
      $link = (New-Object -ComObject WScript.Shell).CreateShortcut("$folder\\Zyravik.lnk");
      $link.TargetPath = $env:LINK_TARGET; $link.IconLocation = $env:LINK_ICON;
      $link.Description = 'Zyravik SSH Client'; $link.WindowStyle = 7; $link.Save()`;
    const environment = { LINK_TARGET: installation.executablePath, LINK_ICON: `${APPLICATION_ICON}.ico` };
    const command = powershell(script, environment);
    const { code, errorOutput } = await runProgram(command.program, command.args, command.environment);
    if (code) throw new Error(`The shortcut could not be made: ${errorOutput.trim()}`);
  } else if (process.platform !== "darwin") {
    const file = path.join(await desktopDirectory(), "Zyravik.desktop");
    await mkdir(path.dirname(file), { recursive: true });
    await writeFile(file, desktopEntry([installation.executablePath]));
    await chmod(file, 0o755);
  }
}

/**
 * Linux desktops take the name and the icon that they show for a window from the desktop entry that is named after the
 * window's class. This entry is in no menu. Desktops ignore it while the program is not where it was, and the next
 * start writes it again.
 */
export async function describeWindowsToDesktop(): Promise<void> {
  if (["win32", "darwin"].includes(process.platform)) return;
  const { isInstalled, executablePath } = installation;
  const entry = desktopEntry(isInstalled ? [executablePath] : [executablePath, ...process.argv.slice(1, 2)]);
  const dataDirectory = process.env.XDG_DATA_HOME || path.join(os.homedir(), ".local", "share");
  const file = path.join(dataDirectory, "applications", `${WINDOW_CLASS}.desktop`);
  const content = `${entry}TryExec=${escapeValue(executablePath)}\nNoDisplay=true\n`;
  if ((await readFile(file, "utf8").catch(() => "")) === content) return;
  await mkdir(path.dirname(file), { recursive: true });
  await writeFile(file, content);
}

/** How Linux desktops describe a program in their menus and on the desktop. */
export function desktopEntry(command: string[]): string {
  const quoted = command.map((word) => `"${word.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`);
  return `[Desktop Entry]
Type=Application
Name=Zyravik
Comment=Zyravik SSH Client
Exec=${escapeValue(quoted.join(" "))}
Icon=${escapeValue(`${APPLICATION_ICON}.png`)}
StartupWMClass=${WINDOW_CLASS}
Categories=Network;System;
`;
}

const escapeValue = (text: string) => text.replaceAll("\\", "\\\\").replaceAll("\n", "\\n");
