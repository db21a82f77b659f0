import { FitAddon } from "@xterm/addon-fit";
import { Terminal } from "@xterm/xterm";
import "@xterm/xterm/css/xterm.css";

/** What the terminal widget can do at best: alone in its page, fed from memory. */
const terminal = new Terminal({ scrollback: 10_000, fontSize: 12, lineHeight: 1.3, allowTransparency: true });
const fit = new FitAddon();
terminal.loadAddon(fit);
const element = document.getElementById("terminal") as HTMLElement;

Object.assign(globalThis, {
  /** Takes so many copies of the text in; returns the milliseconds that it took. */
  async feed(text: string, copies: number, width: number, height: number): Promise<number> {
    Object.assign(element.style, { width: `${width}px`, height: `${height}px` });
    if (!terminal.element) terminal.open(element);
    fit.fit();
    const startedAt = performance.now();
    for (let copy = 0; copy < copies; copy += 1) {
      for (let start = 0; start < text.length; start += 65_536) terminal.write(text.slice(start, start + 65_536));
      await new Promise<void>((resolve) => terminal.write("", resolve));
    }
    return performance.now() - startedAt;
  },
  blink(): void {
    terminal.options.cursorBlink = true;
    terminal.focus();
  },
});
