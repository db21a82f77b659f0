import assert from "node:assert/strict";
import test from "node:test";
import unicode from "@xterm/addon-unicode11";
import xterm, { type Terminal } from "@xterm/xterm";
import { seededRandom } from "../../tests/support/seeded-random.ts";
import { speedUpPrinting } from "./fast-print.ts";

const TEXTS = ["a", "qx", "hello", "longer than a row of this terminal", "服务", "e\u0301", "\u0301", "é!", "😀"];
const MOVES = ["\r", "\r\n", "\b", "\t", "\x1b[3D", "\x1b[2C", "\x1b[A", "\x1b[99C", "\x1b[H", "\x1b[K", "\x1b[5b"];
const STYLES = ["\x1b[0m", "\x1b[1;32m", "\x1b[44m", "\x1b[4:3m", "\x1b]8;;https://a.example\x07", "\x1b]8;;\x07"];
/** Inserting, line drawing, wrapping and the second screen, each on and off. */
const MODES = ["\x1b[4h", "\x1b[4l", "\x1b(0", "\x1b(B", "\x1b[?7l", "\x1b[?7h", "\x1b[?1049h", "\x1b[?1049l"];
const PIECES = [...TEXTS, ...TEXTS, ...MOVES, ...STYLES, ...MODES];

function createTerminal(): Terminal {
  const terminal = new xterm.Terminal({ cols: 16, rows: 4, scrollback: 4, allowProposedApi: true });
  terminal.loadAddon(new unicode.Unicode11Addon());
  terminal.unicode.activeVersion = "11";
  return terminal;
}

function contentOf({ buffer: { active }, cols, markers }: Terminal) {
  const lines = Array.from({ length: active.length }, (_, row) => {
    const line = active.getLine(row);
    const cells = Array.from({ length: cols }, (_, column) => {
      const cell = line?.getCell(column);
      return [cell?.getChars(), cell?.getWidth(), cell?.getFgColor(), cell?.getBgColor(), cell?.isUnderline()].join();
    });
    return { cells, isWrapped: line?.isWrapped };
  });
  return { lines, cursor: [active.cursorX, active.cursorY], linkRows: markers.map(({ line }) => line) };
}

test("whatever is printed, the terminal holds what the widget alone would hold", async (t) => {
  const random = seededRandom(t);
  const [plain, fast] = [createTerminal(), createTerminal()];
  speedUpPrinting(fast);
  for (let round = 0; round < 1000; round += 1) {
    const output = Array.from({ length: 12 }, () => PIECES[random(PIECES.length)]).join("");
    await Promise.all([plain, fast].map((terminal) => new Promise<void>((done) => terminal.write(output, done))));
    assert.deepEqual(contentOf(fast), contentOf(plain));
  }
});
