import { type Command, forThisSystem } from "./by-system.ts";
import { findProgram } from "./find-program.ts";
import { powershell } from "./powershell.ts";
import { runProgram } from "./run-program.ts";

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
function wrapLines(text: string, maxColumns: number): string {
  const pieces =
    text.match(
      new RegExp(`\\n|[\\u2e80-\\uffef][，。、：；！？）]*|[^\\s\\u2e80-\\uffef]{1,${maxColumns}}|[^\\S\\n]+`, "g"),
    ) ?? [];
  let wrapped = "";
  let columns = 0;
  for (const piece of pieces) {
    const width = /[\u2e80-\uffef]/.test(piece) ? 2 * piece.length : piece.length;
    if (columns + width > maxColumns && piece.trim()) {
      wrapped = `${wrapped.trimEnd()}\n`;
      columns = 0;
    }
    wrapped += piece;
    columns = piece === "\n" ? 0 : columns + width;
  }
  return wrapped;
}
