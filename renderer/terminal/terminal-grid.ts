import { FitAddon } from "@xterm/addon-fit";
import type { Terminal } from "@xterm/xterm";
import { alignColumns } from "./drawing.ts";

/** How long a pane must keep its size before the terminal follows. */
const RESIZE_DELAY_MS = 150;

export interface TerminalGrid {
  /** Fills the pane with as many rows and columns as it holds. A pane without a size stays as it is. */
  fitNow(): void;
  dispose(): void;
}

/**
 * Opens the terminal in its pane as soon as the pane has a size, and keeps terminal and remote shell at the size of the
 * pane. The core gives the last size to every new shell of the session.
 */
export function createTerminalGrid(
  sessionId: string,
  terminal: Terminal,
  pane: HTMLElement,
  onOpened: (fitNow: () => void) => void,
): TerminalGrid {
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  const report = () => window.zyravik.ssh.resize(sessionId, terminal.cols, terminal.rows);
  const hasSize = () => pane.clientWidth > 0 && pane.clientHeight > 0;
  let hadSize = false;
  let isWindowMoving = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function fitNow(): void {
    clearTimeout(timer);
    if (!hasSize()) return;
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
    terminal.onResize(report);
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

  if (hasSize()) fitNow();
  else report(); // so that the shell of a hidden terminal prints for the size that the terminal has

  return {
    fitNow,
    dispose() {
      clearTimeout(timer);
      observer.disconnect();
      stopListening();
    },
  };
}
