import { FitAddon } from "@xterm/addon-fit";
import type { Terminal } from "@xterm/xterm";
import { alignColumns } from "./drawing.ts";
import { widgetInternals } from "./widget-internals.ts";

/** How long a pane must keep its size before the terminal follows. */
const RESIZE_DELAY_MS = 150;
/** Two changes of size that follow each other sooner may reach a remote program as none. */
const NUDGE_MS = 100;

export interface TerminalGrid {
  /** Fills the pane with as many rows and columns as it holds. A pane without a size stays as it is. */
  fitNow(): void;
  reportSize(): void;
  dispose(): void;
}

/**
 * Opens the terminal in its pane as soon as the pane has a size, and keeps terminal and remote shell at the size of the
 * pane. The core gives the last size to every new shell of the session. A terminal that starts with a snapshot keeps
 * the size of that until it is `replayed`.
 */
export function createTerminalGrid(
  sessionId: string,
  terminal: Terminal,
  pane: HTMLElement,
  replayed: Promise<void> | undefined,
  onOpened: (fitNow: () => void) => void,
): TerminalGrid {
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  const report = () => window.zyravik.ssh.resize(sessionId, terminal.cols, terminal.rows);
  const hasSize = () => pane.clientWidth > 0 && pane.clientHeight > 0;
  let isWaiting = replayed !== undefined;
  let isDisposed = false;
  let nudgeTimer: ReturnType<typeof setTimeout> | undefined;
  let hadSize = false;
  let isWindowMoving = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function fitNow(): void {
    clearTimeout(timer);
    if (isWaiting || !hasSize()) return;
    if (terminal.element) {
      fit.fit();
      alignColumns(terminal);
      return;
    }
    terminal.open(pane);
    onOpened(fitNow);
    fit.fit();
    alignColumns(terminal);
    report();
    terminal.onResize(() => {
      cutLines(terminal);
      report();
    });
  }

  const observer = new ResizeObserver(() => {
    const isNewlyShown = !hadSize;
    hadSize = hasSize();
    clearTimeout(timer);
    if (!hadSize || isWindowMoving) return;
    if (isNewlyShown) fitNow();
    else timer = setTimeout(fitNow, RESIZE_DELAY_MS);
  });
  observer.observe(pane);

  const stopListening = window.zyravik.system.onWindowMoveState((isMoving) => {
    isWindowMoving = isMoving;
    if (!isMoving) fitNow();
  });

  function start(): void {
    if (hasSize()) fitNow();
    else report(); // so that the shell of a hidden terminal prints for the size that the terminal has
  }

  /** A full-screen program redraws, and so sets up this terminal, only when its size changes. */
  function startAfterReplay(): void {
    if (isDisposed) return;
    const { cols, rows } = terminal;
    isWaiting = false;
    start();
    if (terminal.cols !== cols || terminal.rows !== rows) return;
    window.zyravik.ssh.resize(sessionId, cols, Math.max(1, rows - 1));
    nudgeTimer = setTimeout(report, NUDGE_MS);
  }

  if (replayed === undefined) start();
  else void replayed.then(startAfterReplay);

  return {
    fitNow,
    reportSize: report,
    dispose() {
      isDisposed = true;
      clearTimeout(nudgeTimer);
      clearTimeout(timer);
      observer.disconnect();
      stopListening();
    },
  };
}

/** On the screen of full-screen programs the widget keeps what lay beyond a narrower width, and would copy it too. */
function cutLines(terminal: Terminal): void {
  if (terminal.buffer.active.type !== "alternate") return;
  const { lines } = widgetInternals(terminal).buffer;
  for (let row = 0; row < terminal.rows; row++) {
    const line = lines.get(row);
    if (line.length > terminal.cols) line.resize(terminal.cols);
  }
}
