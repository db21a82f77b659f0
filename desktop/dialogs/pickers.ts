import os from "node:os";
import path from "node:path";
import { findProgram } from "../browser/find-browser.ts";
import { powershell } from "../powershell.ts";
import { runProgram } from "../run-program.ts";
import type { FileFilter, PickerOptions } from "../types.ts";

type Picker = "file" | "folder" | "save";

interface Choice {
  picker: Picker;
  filters: FileFilter[];
  /** What a save picker proposes: a whole path. */
  proposal: string;
}

interface PickerProgram {
  program: string;
  args(choice: Choice): string[];
  environment?(choice: Choice): Record<string, string>;
}

const patterns = ({ extensions }: FileFilter) =>
  extensions.map((extension) => (extension === "*" ? "*" : `*.${extension}`));

/** The programs that show the system's own pickers, best first. Each prints the chosen path. */
const PICKERS: Partial<Record<NodeJS.Platform, PickerProgram[]>> = {
  linux: [
    {
      program: "zenity",
      args: ({ picker, filters, proposal }) => [
        "--file-selection",
        ...{ file: [], folder: ["--directory"], save: ["--save", "--confirm-overwrite"] }[picker],
        `--filename=${picker === "save" ? proposal : os.homedir() + path.sep}`,
        ...filters.map((filter) => `--file-filter=${filter.name} | ${patterns(filter).join(" ")}`),
      ],
    },
    {
      program: "kdialog",
      args: ({ picker, filters, proposal }) => [
        { file: "--getopenfilename", folder: "--getexistingdirectory", save: "--getsavefilename" }[picker],
        picker === "save" ? proposal : os.homedir(),
        ...(filters.length > 0
          ? [filters.map((filter) => `${filter.name} (${patterns(filter).join(" ")})`).join("|")]
          : []),
      ],
    },
  ],
  darwin: [
    {
      program: "osascript",
      args: ({ picker, filters, proposal }) => {
        const extensions = filters.flatMap((filter) => filter.extensions);
        const script = {
          folder: "on run {}\nPOSIX path of (choose folder)\nend",
          file: `on run {extensions}
            if extensions is "" then return POSIX path of (choose file)
            set AppleScript's text item delimiters to ","
            POSIX path of (choose file of type (text items of extensions))
            end`,
          save: `on run {folderPath, fileName}
            POSIX path of (choose file name default name fileName default location (POSIX file folderPath))
            end`,
        }[picker];
        const words = {
          folder: [],
          file: [extensions.includes("*") ? "" : extensions.join(",")],
          save: [path.dirname(proposal), path.basename(proposal)],
        }[picker];
        return ["-e", script, ...words];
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
            ? ""
            : `$picker.Filter = $env:PICK_FILTER; $picker.InitialDirectory = $env:PICK_FOLDER;
              $picker.FileName = $env:PICK_NAME;`;
        const result = picker === "folder" ? "SelectedPath" : "FileName";
        return powershell(`Add-Type -AssemblyName System.Windows.Forms;
          $owner = New-Object Windows.Forms.Form -Property @{ TopMost = $true };
          $picker = New-Object Windows.Forms.${dialog}; ${fields}
          if ($picker.ShowDialog($owner) -eq 'OK') { $picker.${result} } else { exit 1 }`).args;
      },
      environment: ({ picker, filters, proposal }) => ({
        PICK_FILTER: filters.map((filter) => `${filter.name}|${patterns(filter).join(";")}`).join("|"),
        PICK_FOLDER: path.dirname(proposal),
        PICK_NAME: picker === "save" ? path.basename(proposal) : "",
      }),
    },
  ],
};

async function pick(picker: Picker, { filters = [], owner }: PickerOptions, defaultPath = ""): Promise<string | null> {
  const choice = { picker, filters, proposal: path.resolve(os.homedir(), defaultPath) };
  const programs = PICKERS[process.platform] ?? PICKERS.linux ?? [];
  const found = programs.find(({ program }) => findProgram(program));
  if (!found)
    throw new Error(`No file picker found. Install one of: ${programs.map(({ program }) => program).join(", ")}`);
  // The picker is a program of its own, and would stay on the screen after its window and the application have gone.
  const ownerClosed = new AbortController();
  const unsubscribe = owner?.on("closed", () => ownerClosed.abort());
  try {
    const { program, args, environment } = found;
    const { code, output, errorOutput } = await runProgram(
      program,
      args(choice),
      environment?.(choice),
      ownerClosed.signal,
    );
    // 1 is the answer of a user who cancels.
    if (code && code !== 1) throw new Error(`${program}: ${errorOutput.trim() || code}`);
    return code ? null : output.replace(/\r?\n$/, "") || null;
  } catch (error) {
    if (ownerClosed.signal.aborted) return null;
    throw error;
  } finally {
    unsubscribe?.();
  }
}

export const pickFile = (options: PickerOptions = {}) => pick("file", options);
export const pickFolder = (options: PickerOptions = {}) => pick("folder", options);
export const pickSavePath = (options: PickerOptions & { defaultPath?: string } = {}) =>
  pick("save", options, options.defaultPath);

/** No system has a picker for both; as elsewhere, the one for folders stands in. */
export const pickFileOrFolder = ({ owner }: PickerOptions = {}) => pickFolder({ owner });
