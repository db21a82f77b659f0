import { SerializeAddon } from "@xterm/addon-serialize";
import type { Terminal } from "@xterm/xterm";
import { logFailure } from "../state/page-log.ts";
import type { TerminalSnapshot } from "./terminal-cache.ts";
import { widgetInternals } from "./widget-internals.ts";
import type { TerminalWriteScheduler } from "./write-scheduler.ts";

const MAX_SNAPSHOT_ROWS = 5000;
const MAX_SNAPSHOT_CHARS = 200_000;
/** Longer than any escape sequence in common use. */
const TAIL_LENGTH = 1024;
/** The beginning of an escape sequence, or the first half of a character, at the end of a text. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const UNFINISHED_SEQUENCE = /(?:\x1b(?:\[[ -?]*|[\]P^_X][^\x07\x1b]*|[ -/]*)|[\ud800-\udbff])$/;

/**
 * Lets another terminal go on exactly where this one stands: with its text, colours, cursor and modes, and in the
 * middle of an escape sequence if the output has stopped there. Output has to go through the `write` returned.
 */
export function createTerminalRecorder(terminal: Terminal, output: TerminalWriteScheduler) {
  const serializer = new SerializeAddon();
  terminal.loadAddon(serializer);
  let tail = "";

  return {
    write(text: string): Promise<void> {
      tail = (tail + text.slice(-TAIL_LENGTH)).slice(-TAIL_LENGTH);
      return output.push(text);
    },

    /** The text is empty if the terminal could not be read. */
    async capture(): Promise<TerminalSnapshot> {
      const unfinished = UNFINISHED_SEQUENCE.exec(tail)?.[0] ?? "";
      let snapshot: TerminalSnapshot = { text: "" };
      await output.run(() => {
        try {
          const screen = serializer.serialize({ scrollback: countScrollbackRows(terminal) });
          const { cols, rows } = terminal;
          snapshot = { text: screen + unpublishedModes(terminal) + unfinished, size: { cols, rows } };
        } catch (error) {
          logFailure("terminal", error);
        }
      });
      return snapshot;
    },
  };
}

/** How many rows above the screen fit into a snapshot. */
function countScrollbackRows({ buffer, rows }: Terminal): number {
  const { normal } = buffer;
  let count = 0;
  for (let length = 0; count < Math.min(normal.length, MAX_SNAPSHOT_ROWS); count += 1) {
    length += normal.getLine(normal.length - 1 - count)?.translateToString(true).length ?? 0;
    if (length > MAX_SNAPSHOT_CHARS) break;
  }
  return Math.max(0, count - rows);
}

/** Modes that the widget does not publish. */
function unpublishedModes(terminal: Terminal): string {
  const { coreService, coreMouseService } = widgetInternals(terminal);
  const cursor = coreService.isCursorHidden ? "\x1b[?25l" : "";
  return cursor + (coreMouseService.activeEncoding === "SGR" ? "\x1b[?1006h" : "");
}
