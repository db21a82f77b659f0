import { withoutControlSequences } from "./close-reason.ts";

/** How the prompts of nearly all shells end. */
const PROMPT_END = /(?:[$#%❯➜λ] |>) ?$/u;
/**
 * Who reads keys switches the terminal to a mode for that: most shells before their prompt, and full-screen programs,
 * with which some accounts begin. Progress bars only hide the cursor and show it again.
 */
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const MODE_FOR_KEYS = /\x1b\[\?(?!25h)[\d;]+h/;
/** After so long without more output, any unfinished line counts as a prompt. */
const UNFINISHED_LINE_MS = 5000;
/** Some accounts serve only files, and their terminal shows nothing at all. */
const SILENT_START_MS = 10_000;
/** After so long without a prompt, the user has to know what is waited for. */
const LONG_WAIT_MS = 15_000;

/**
 * Finds out when the session's terminal waits for commands. Files, commands and live figures have channels of their own,
 * which open only then: an account may be bound to one command, such as a deployment, and every channel would run it
 * again.
 */
export class ShellWatch {
  isReady = false;
  readonly #ready = Promise.withResolvers<void>();
  #hasEnded = false;
  #timer: NodeJS.Timeout | undefined;
  #longWaitTimer: NodeJS.Timeout | undefined;
  readonly #onLongWait: () => void;

  constructor(onLongWait: () => void) {
    this.#onLongWait = onLongWait;
    this.ready.catch(() => {}); // Often, nobody waits for it.
  }

  /** Fails if the link is lost before, or must have no further channels. */
  get ready(): Promise<void> {
    return this.#ready.promise;
  }

  /** Call this when the terminal has opened. */
  start(): void {
    if (this.isReady || this.#hasEnded) return;
    this.#timer = setTimeout(() => this.setReady(), SILENT_START_MS);
    this.#longWaitTimer = setTimeout(this.#onLongWait, LONG_WAIT_MS);
  }

  noteOutput(recentOutput: string): void {
    if (this.isReady || this.#hasEnded) return;
    clearTimeout(this.#timer);
    const text = withoutControlSequences(recentOutput);
    if (PROMPT_END.test(text) || MODE_FOR_KEYS.test(recentOutput)) this.setReady();
    else if (!text.endsWith("\n")) this.#timer = setTimeout(() => this.setReady(), UNFINISHED_LINE_MS);
  }

  /** Call this also when the user types: he sees that something waits for it. */
  setReady(): void {
    if (this.#hasEnded) return;
    this.isReady = true;
    this.#stopTimers();
    this.#ready.resolve();
  }

  end(reason: Error): void {
    this.#hasEnded = true;
    this.#stopTimers();
    this.#ready.reject(reason);
  }

  #stopTimers(): void {
    clearTimeout(this.#timer);
    clearTimeout(this.#longWaitTimer);
  }
}
