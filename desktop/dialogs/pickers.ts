import { access } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { findProgram } from "../find-program.ts";
import { powershell } from "../powershell.ts";
import { runProgram } from "../run-program.ts";
import type { AppWindow, FileFilter, PickerOptions } from "../types.ts";

type Picker = "file" | "files" | "folder" | "save";

/** The name of no file. */
const NOTHING = "zyravik-selects-nothing";

interface Choice {
  picker: Picker;
  title: string;
  filters: FileFilter[];
  /** The folder where the picker begins. */
  folder: string;
  /** The name that a save picker proposes. */
  name: string;
}

interface PickerProgram {
  program: string;
  /** What the program prints between two paths. No absolute path contains it. */
  separator?: string;
  args(choice: Choice): string[];
  environment?(choice: Choice): Record<string, string>;
}

const patterns = ({ extensions }: FileFilter) =>
  extensions.map((extension) => (extension === "*" ? "*" : `*.${extension}`));

/** On Linux, file names are case-sensitive, and cameras use extensions in capitals. */
const patternsInAnyCase = (filter: FileFilter) =>
  patterns(filter).map((pattern) =>
    pattern.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`),
  );

/** The programs that show the system's own pickers, the preferred ones first. Each prints the chosen paths. */
const PICKERS: Partial<Record<NodeJS.Platform, PickerProgram[]>> = {
  linux: [
    {
      program: "zenity",
      separator: "//",
      args: ({ picker, title, filters, folder, name }) => [
        "--file-selection",
        `--title=${title}`,
        ...{
          file: [],
          files: ["--multiple", "--separator=//"],
          folder: ["--directory"],
          save: ["--save", "--confirm-overwrite"],
        }[picker],
        // Of a folder, GTK would select the first file, and Enter would choose it.
        `--filename=${path.join(folder, path.sep, picker === "file" || picker === "files" ? NOTHING : name)}`,
        ...filters.map((filter) => `--file-filter=${filter.name} | ${patternsInAnyCase(filter).join(" ")}`),
      ],
    },
    {
      program: "kdialog",
      args: ({ picker, title, filters, folder, name }) => [
        "--title",
        title,
        ...{
          file: ["--getopenfilename"],
          files: ["--multiple", "--separate-output", "--getopenfilename"],
          folder: ["--getexistingdirectory"],
          save: ["--getsavefilename"],
        }[picker],
        path.join(folder, name),
        ...(filters.length > 0
          ? [filters.map((filter) => `${filter.name} (${patternsInAnyCase(filter).join(" ")})`).join("|")]
          : []),
      ],
    },
  ],
  darwin: [
    {
      program: "osascript",
      args: ({ picker, title, filters, folder, name }) => {
        const extensions = filters.flatMap((filter) => filter.extensions);
        const script = {
          folder: "on run {title}\nPOSIX path of (choose folder with prompt title)\nend",
          file: `on run {title, extensions}
            if extensions is "" then return POSIX path of (choose file with prompt title)
            set AppleScript's text item delimiters to ","
            POSIX path of (choose file with prompt title of type (text items of extensions))
            end`,
          files: `on run {title}
            set chosen to {}
            repeat with picked in (choose file with prompt title multiple selections allowed true)
              set end of chosen to POSIX path of picked
            end repeat
            set AppleScript's text item delimiters to linefeed
            chosen as text
            end`,
          save: `on run {title, folderPath, fileName}
            POSIX path of (choose file name with prompt title default name fileName ¬
              default location (POSIX file folderPath))
            end`,
        }[picker];
        const words = {
          folder: [],
          files: [],
          file: [extensions.includes("*") ? "" : extensions.join(",")],
          save: [folder, name],
        }[picker];
        return ["-e", script, title, ...words];
      },
    },
  ],
  win32: [
    {
      program: "powershell.exe",
      args: ({ picker }) => {
        const dialog = {
          file: "OpenFileDialog",
          files: "OpenFileDialog",
          folder: "FolderBrowserDialog",
          save: "SaveFileDialog",
        }[picker];
        const fields =
          picker === "folder"
            ? "$picker.Description = $env:PICK_TITLE;"
            : `$picker.Title = $env:PICK_TITLE; $picker.Filter = $env:PICK_FILTER; $picker.InitialDirectory = $env:PICK_FOLDER;
              $picker.FileName = $env:PICK_NAME; ${picker === "files" ? "$picker.Multiselect = $true;" : ""}`;
        const result = { file: "FileName", files: "FileNames", folder: "SelectedPath", save: "FileName" }[picker];
        return powershell(`Add-Type -AssemblyName System.Windows.Forms;
          $owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true };
          $picker = New-Object Windows.Forms.${dialog}; ${fields}
          if ($picker.ShowDialog($owner) -eq 'OK') { $picker.${result} } else { exit 1 }`).args;
      },
      environment: ({ title, filters, folder, name }) => ({
        PICK_TITLE: title,
        PICK_FILTER: filters.map((filter) => `${filter.name}|${patterns(filter).join(";")}`).join("|"),
        PICK_FOLDER: folder,
        PICK_NAME: name,
      }),
    },
  ],
};

/** Closes the open picker of each window. */
const openPickers = new WeakMap<AppWindow, AbortController>();

/** Where the user has last chosen something, by the title that says what for. */
const lastFolders = new Map<string, string>();

async function folderFor(title: string, startFolder = ""): Promise<string> {
  const folder = lastFolders.get(title) ?? path.resolve(os.homedir(), startFolder);
  return access(folder).then(
    () => folder,
    () => os.homedir(),
  );
}

const pickerPrograms = () => PICKERS[process.platform] ?? PICKERS.linux ?? [];

/** Returns nothing if the user cancels. */
async function pick(picker: Picker, options: PickerOptions, defaultPath?: string): Promise<string[]> {
  const { filters = [], owner, title = "Zyravik", startFolder } = options;
  const programs = pickerPrograms();
  const found = programs.find(({ program }) => findProgram(program));
  if (!found)
    throw new Error(`No file picker found. Install one of: ${programs.map(({ program }) => program).join(", ")}`);
  // The picker is a separate program, which would stay open after its window or the application has closed.
  const closing = new AbortController();
  const unsubscribe = owner?.on("closed", () => closing.abort());
  if (owner) {
    // The previous picker may be hidden behind the window, so a new one replaces it.
    openPickers.get(owner)?.abort();
    openPickers.set(owner, closing);
  }
  try {
    const { program, args, environment, separator = /\r?\n/ } = found;
    const folder = await folderFor(title, startFolder);
    const proposal = path.resolve(folder, defaultPath ?? "");
    const place = defaultPath
      ? { folder: path.dirname(proposal), name: path.basename(proposal) }
      : { folder, name: "" };
    const choice = { picker, title, filters, ...place };
    const { code, output, errorOutput } = await runProgram(program, args(choice), environment?.(choice), {
      signal: closing.signal,
      onStart: (processId) => owner?.stayBelow(processId),
    });
    // The exit code is 1 if the user cancels.
    if (code && code !== 1) throw new Error(`${program}: ${errorOutput.trim() || code}`);
    const text = output.replace(/\r?\n$/, "");
    if (code || !text) return [];
    const chosen = picker === "files" ? text.split(separator) : [text];
    lastFolders.set(title, path.dirname(chosen[0] ?? ""));
    return chosen;
  } catch (error) {
    if (closing.signal.aborted) return [];
    throw error;
  } finally {
    unsubscribe?.();
  }
}

export const pickFile = async (options: PickerOptions = {}) => (await pick("file", options))[0] ?? null;
export const pickFolder = async (options: PickerOptions = {}) => (await pick("folder", options))[0] ?? null;

export async function pickFiles(options: PickerOptions = {}): Promise<string[] | null> {
  return pickerPrograms().some(({ program }) => findProgram(program)) ? pick("files", options) : null;
}

/** Adds the first extension of the filters to a name without one. Otherwise, other pickers would not show the file. */
export async function pickSavePath(options: PickerOptions & { defaultPath?: string } = {}): Promise<string | null> {
  const [extension = "*"] = options.filters?.[0]?.extensions ?? [];
  for (let proposal = options.defaultPath; ; ) {
    const [chosen] = await pick("save", options, proposal);
    if (!chosen || path.extname(chosen) || extension === "*") return chosen ?? null;
    const completed = `${chosen}.${extension}`;
    const isTaken = await access(completed).then(
      () => true,
      () => false,
    );
    if (!isTaken) return completed;
    // The picker has only asked about replacing a file with the name that was typed, so it has to ask again.
    proposal = completed;
  }
}

/** Only macOS has a picker for both. Everywhere, this shows the one for folders. */
export const pickFileOrFolder = ({ owner, title }: PickerOptions = {}) => pickFolder({ owner, title });
