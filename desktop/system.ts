import { spawn } from "node:child_process";
import { chmod, lstat, mkdir, readFile, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { findProgram } from "./find-program.ts";
import { installation } from "./installation.ts";
import { powershell } from "./powershell.ts";
import { runProgram } from "./run-program.ts";
import { WINDOW_CLASS } from "./types.ts";

/**
 * If the system cannot open a file, its program fails within this time. Otherwise it may run until the file is closed.
 */
const OPEN_FAILS_WITHIN_MS = 2000;

export const FORMER_PROCESS_VARIABLE = "ZYRAVIK_FORMER_PROCESS";

interface Command {
  program: string;
  args: string[];
  environment?: Record<string, string>;
}

type BySystem<Value> = Record<"win32" | "darwin" | "linux", Value>;
const forThisSystem = <Value>(values: BySystem<Value>): Value =>
  values[process.platform as keyof BySystem<Value>] ?? values.linux;

/** On Linux, error boxes are as wide as their longest line, even if that is wider than the screen. */
const MAX_BOX_COLUMNS = 76;

/** Shows why the application cannot run, in a box that does not need the browser. */
export async function showErrorBox(title: string, text: string): Promise<void> {
  console.error(`${title}: ${text}`);
  const lines = wrapLines(text, MAX_BOX_COLUMNS);
  const commands = forThisSystem<Command[]>({
    win32: [
      powershell(
        `Add-Type -AssemblyName System.Windows.Forms;
        [void][Windows.Forms.MessageBox]::Show($env:BOX_TEXT, $env:BOX_TITLE, 'OK', 'Error')`,
        { BOX_TITLE: title, BOX_TEXT: text },
      ),
    ],
    darwin: [
      {
        program: "osascript",
        args: [
          "-e",
          "on run {boxTitle, boxText}\ndisplay alert boxTitle message boxText as critical\nend",
          title,
          text,
        ],
      },
    ],
    linux: [
      { program: "zenity", args: ["--error", "--no-markup", "--no-wrap", `--title=${title}`, `--text=${lines}`] },
      { program: "kdialog", args: ["--title", title, "--error", lines] },
      { program: "xmessage", args: ["-center", `${title}\n\n${lines}`] },
      { program: "notify-send", args: ["--urgency=critical", "--", title, text] },
    ],
  });
  // If no box can be shown, the message on the console is all that the user gets.
  await showFirstBox(commands);
}

interface SystemQuestion {
  title: string;
  text: string;
  /** The labels of the buttons. */
  yes: string;
  no: string;
}

/**
 * Asks a question in a box that does not need the browser. Returns false if the box is dismissed, and undefined if none
 * can be shown.
 */
export async function askInSystemBox({ title, text, yes, no }: SystemQuestion): Promise<boolean | undefined> {
  const code = await showFirstBox(
    forThisSystem<Command[]>({
      // Windows labels these buttons itself, so the text ends with the label of the button for yes.
      win32: [
        powershell(
          `Add-Type -AssemblyName System.Windows.Forms;
          $answer = [Windows.Forms.MessageBox]::Show($env:BOX_TEXT, $env:BOX_TITLE, 'YesNo', 'Warning', 'Button2');
          exit [int]($answer -ne 'Yes')`,
          { BOX_TITLE: title, BOX_TEXT: `${text}\n\n${yes}?` },
        ),
      ],
      darwin: [
        {
          program: "osascript",
          args: [
            "-e",
            `on run {boxTitle, boxText, yes, no}
              display alert boxTitle message boxText as critical buttons {yes, no} default button 2
              if button returned of result is not yes then error number -128
            end`,
            title,
            text,
            yes,
            no,
          ],
        },
      ],
      linux: [
        {
          program: "zenity",
          args: [
            ...["--question", "--default-cancel", "--no-markup", "--no-wrap"],
            ...[`--title=${title}`, `--text=${text}`, `--ok-label=${yes}`, `--cancel-label=${no}`],
          ],
        },
        { program: "kdialog", args: ["--title", title, "--yes-label", yes, "--no-label", no, "--warningyesno", text] },
        { program: "xmessage", args: ["-center", "-buttons", `${yes}:0,${no}:1`, "-default", no, text] },
      ],
    }),
  );
  return code === undefined ? undefined : code === 0;
}

/**
 * Shows a box with the first of the programs that works. Returns 0 if the user confirms it, and 1 if it is dismissed.
 */
async function showFirstBox(commands: Command[]): Promise<number | undefined> {
  for (const { program, args, environment } of commands.filter((command) => findProgram(command.program))) {
    const result = await runProgram(program, args, environment).catch(() => undefined);
    if (result?.code === 0 || result?.code === 1) return result.code;
  }
  return undefined;
}

/** Breaks lines between words and between Chinese characters, which are two columns wide. Longer words are split. */
export function wrapLines(text: string, maxColumns: number): string {
  const pieces =
    text.match(new RegExp(`\\n|[\\u2e80-\\uffef]|[^\\s\\u2e80-\\uffef]{1,${maxColumns}}|[^\\S\\n]+`, "g")) ?? [];
  let wrapped = "";
  let columns = 0;
  for (const piece of pieces) {
    const width = /[\u2e80-\uffef]/.test(piece) ? 2 : piece.length;
    if (columns + width > maxColumns && piece.trim()) {
      wrapped = `${wrapped.trimEnd()}\n`;
      columns = 0;
    }
    wrapped += piece;
    columns = piece === "\n" ? 0 : columns + width;
  }
  return wrapped;
}

export async function trashItem(item: string): Promise<void> {
  await lstat(item); // the package reports success for a missing item
  const { default: trash } = await import("trash");
  await trash(item, { glob: false });
}

/** Fails if no program can open the file. */
export async function openFile(file: string): Promise<void> {
  await lstat(file);
  await openWithSystem(file);
}

export async function openAddress(address: string): Promise<void> {
  await openWithSystem(address);
}

async function openWithSystem(target: string) {
  const { default: open } = await import("open");
  const opener = await open(target);
  const code = await Promise.race([
    new Promise<number | null>((resolve) => opener.once("exit", resolve)),
    setTimeout(OPEN_FAILS_WITHIN_MS, 0, { ref: false }),
  ]);
  if (code) throw new Error(`${path.basename(opener.spawnfile)}: ${code}`);
}

/** Opens the item's folder in the system's file manager, with the item selected where the file manager can do that. */
export async function showInFolder(item: string): Promise<void> {
  // For `dbus-send`, a comma would begin another file.
  const address = pathToFileURL(item).href.replaceAll(",", "%2C");
  const { program, args } = forThisSystem<Command>({
    win32: { program: "explorer.exe", args: [`/select,${path.normalize(item)}`] },
    darwin: { program: "open", args: ["-R", item] },
    linux: {
      program: "dbus-send",
      args: [
        "--session",
        "--print-reply",
        "--dest=org.freedesktop.FileManager1",
        "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1.ShowItems",
        `array:string:${address}`,
        "string:",
      ],
    },
  });
  const result = await runProgram(program, args).catch(() => ({ code: 1 }));
  // The Windows program exits with 1 even if it succeeds.
  if (result.code && process.platform !== "win32") await openWithSystem(path.dirname(item));
}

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
    const folder = (await runProgram("xdg-user-dir", ["DESKTOP"]).catch(() => null))?.output.trim();
    const file = path.join(folder || path.join(os.homedir(), "Desktop"), "Zyravik.desktop");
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

/** Starts the application again, with the same arguments, as soon as this process has ended. */
export function restartAtExit(): void {
  process.once("exit", () => {
    const args = [...process.execArgv, ...process.argv.slice(1)];
    const env = { ...process.env, [FORMER_PROCESS_VARIABLE]: String(process.pid) };
    spawn(process.execPath, args, { detached: true, stdio: "ignore", env }).unref();
  });
}
