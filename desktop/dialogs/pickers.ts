import { access } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { findProgram } from "../find-program.ts";
import { powershell } from "../powershell.ts";
import { runProgram } from "../run-program.ts";
import type { AppWindow, FileFilter, PickerOptions } from "../types.ts";

type Picker = "file" | "folder" | "save";

interface Choice {
  picker: Picker;
  title: string;
  filters: FileFilter[];
  /** The absolute path that a save picker proposes. */
  proposal: string;
}

interface PickerProgram {
  program: string;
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

/** The programs that show the system's own pickers, the preferred ones first. Each prints the chosen path. */
const PICKERS: Partial<Record<NodeJS.Platform, PickerProgram[]>> = {
  linux: [
    {
      program: "zenity",
      args: ({ picker, title, filters, proposal }) => [
        "--file-selection",
        `--title=${title}`,
        ...{ file: [], folder: ["--directory"], save: ["--save", "--confirm-overwrite"] }[picker],
        `--filename=${picker === "save" ? proposal : os.homedir() + path.sep}`,
        ...filters.map((filter) => `--file-filter=${filter.name} | ${patternsInAnyCase(filter).join(" ")}`),
      ],
    },
    {
      program: "kdialog",
      args: ({ picker, title, filters, proposal }) => [
        "--title",
        title,
        { file: "--getopenfilename", folder: "--getexistingdirectory", save: "--getsavefilename" }[picker],
        picker === "save" ? proposal : os.homedir(),
        ...(filters.length > 0
          ? [filters.map((filter) => `${filter.name} (${patternsInAnyCase(filter).join(" ")})`).join("|")]
          : []),
      ],
    },
  ],
  darwin: [
    {
      program: "osascript",
      args: ({ picker, title, filters, proposal }) => {
        const extensions = filters.flatMap((filter) => filter.extensions);
        const script = {
          folder: "on run {title}\nPOSIX path of (choose folder with prompt title)\nend",
          file: `on run {title, extensions}
            if extensions is "" then return POSIX path of (choose file with prompt title)
            set AppleScript's text item delimiters to ","
            POSIX path of (choose file with prompt title of type (text items of extensions))
            end`,
          save: `on run {title, folderPath, fileName}
            POSIX path of (choose file name with prompt title default name fileName ¬
              default location (POSIX file folderPath))
            end`,
        }[picker];
        const words = {
          folder: [],
          file: [extensions.includes("*") ? "" : extensions.join(",")],
          save: [path.dirname(proposal), path.basename(proposal)],
        }[picker];
        return ["-e", script, title, ...words];
      },
    },
  ],
  win32: [
    {
      program: "powershell.exe",
      args: ({ picker }) => {
        const dialog = { file: "OpenFileDialog", folder: "FolderBrowserDialog", save: "SaveFileDialog" }[picker];
        const fields =
          picker === "folder"
            ? "$picker.Description = $env:PICK_TITLE;"
            : `$picker.Title = $env:PICK_TITLE; $picker.Filter = $env:PICK_FILTER; $picker.InitialDirectory = $env:PICK_FOLDER;
              $picker.FileName = $env:PICK_NAME;`;
        const result = picker === "folder" ? "SelectedPath" : "FileName";
        return powershell(`Add-Type -AssemblyName System.Windows.Forms;
          $owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true };
          $picker = New-Object Windows.Forms.${dialog}; ${fields}
          if ($picker.ShowDialog($owner) -eq 'OK') { $picker.${result} } else { exit 1 }`).args;
      },
      environment: ({ picker, title, filters, proposal }) => ({
        PICK_TITLE: title,
        PICK_FILTER: filters.map((filter) => `${filter.name}|${patterns(filter).join(";")}`).join("|"),
        PICK_FOLDER: path.dirname(proposal),
        PICK_NAME: picker === "save" ? path.basename(proposal) : "",
      }),
    },
  ],
};

/** Closes the open picker of each window. */
const openPickers = new WeakMap<AppWindow, AbortController>();

async function pick(picker: Picker, options: PickerOptions, defaultPath = ""): Promise<string | null> {
  const { filters = [], owner, title = "Zyravik" } = options;
  const choice = { picker, title, filters, proposal: path.resolve(os.homedir(), defaultPath) };
  const programs = PICKERS[process.platform] ?? PICKERS.linux ?? [];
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
    const { program, args, environment } = found;
    const { code, output, errorOutput } = await runProgram(
      program,
      args(choice),
      environment?.(choice),
      closing.signal,
    );
    // The exit code is 1 if the user cancels.
    if (code && code !== 1) throw new Error(`${program}: ${errorOutput.trim() || code}`);
    return code ? null : output.replace(/\r?\n$/, "") || null;
  } catch (error) {
    if (closing.signal.aborted) return null;
    throw error;
  } finally {
    unsubscribe?.();
  }
}

export const pickFile = (options: PickerOptions = {}) => pick("file", options);
export const pickFolder = (options: PickerOptions = {}) => pick("folder", options);

/** Adds the first extension of the filters to a name without one. Otherwise, other pickers would not show the file. */
export async function pickSavePath(options: PickerOptions & { defaultPath?: string } = {}): Promise<string | null> {
  const [extension = "*"] = options.filters?.[0]?.extensions ?? [];
  for (let proposal = options.defaultPath; ; ) {
    const chosen = await pick("save", options, proposal);
    if (!chosen || path.extname(chosen) || extension === "*") return chosen;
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

/** No system has a picker for both, so this shows the one for folders. */
export const pickFileOrFolder = ({ owner, title }: PickerOptions = {}) => pickFolder({ owner, title });
