/** The longest text that is written at once while nothing waits. */
const IMMEDIATE_MAX_CHARS = 2048;

export interface TerminalWriteSchedulerOptions {
  /** The longest text that the terminal gets at a time, some two milliseconds of work. */
  maxChunkChars?: number;
  /** Runs a function in a task of its own, so that typing and painting come in between. */
  runLater?(task: () => void): void;
}

export interface TerminalWriteScheduler {
  /** Writes the text after everything before it. Settles once the terminal has parsed it, or will never get it. */
  push(text: string): Promise<void>;
  /** Runs the step when the terminal has parsed everything before it and nothing of what comes later. */
  run(step: () => void): Promise<void>;
  /** Whether more comes than the terminal takes in at once. */
  isDraining(): boolean;
  /** Drops what waits, and everything to come. */
  dispose(): void;
}

interface Item {
  text: string;
  step?(): void;
  settle(): void;
}

/**
 * Paces what a session prints into its terminal. A short text in a quiet moment, such as the echo of a key, goes there
 * at once. A flood goes in pieces, each when the one before has been parsed; that needs no animation frames, so it
 * goes on in a hidden window.
 */
export function createTerminalWriteScheduler(
  terminal: { write(text: string, onTaken?: () => void): void },
  { maxChunkChars = 65_536, runLater = postTask }: TerminalWriteSchedulerOptions = {},
): TerminalWriteScheduler {
  const queue: Item[] = [];
  const unsettled = new Set<() => void>();
  let isDraining = false;
  let isDisposed = false;

  function drain(): void {
    const item = queue[0];
    if (!item || isDisposed) return;
    const isWhole = item.text.length <= maxChunkChars;
    const piece = isWhole ? item.text : item.text.slice(0, maxChunkChars);
    if (isWhole) queue.shift();
    else item.text = item.text.slice(maxChunkChars);
    terminal.write(piece, () => {
      if (isWhole) finish(item);
      isDraining = queue.length > 0;
      if (isDraining) runLater(drain);
    });
  }

  function finish({ step, settle }: Item): void {
    try {
      step?.();
    } catch (error) {
      reportError(error); // thrown into the terminal it would stop it for good
    }
    settle();
  }

  function add(text: string, step?: () => void): Promise<void> {
    if (isDisposed) return Promise.resolve();
    return new Promise((resolve) => {
      const settle = () => {
        unsettled.delete(settle);
        resolve();
      };
      unsettled.add(settle);
      if (!isDraining && !step && text.length <= IMMEDIATE_MAX_CHARS) {
        terminal.write(text, settle);
        return;
      }
      queue.push({ text, step, settle });
      if (isDraining) return;
      isDraining = true;
      drain();
    });
  }

  return {
    push: (text) => add(text),
    run: (step) => add("", step),
    isDraining: () => isDraining,
    dispose() {
      isDisposed = true;
      queue.length = 0;
      for (const settle of unsettled) settle();
    },
  };
}

const postTask = (task: () => void): void => void scheduler.postTask(task);
