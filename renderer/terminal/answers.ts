import type { Terminal } from "@xterm/xterm";
import { widgetInternals } from "./widget-internals.ts";

/**
 * How much the terminal answers at a time, which is at least once for each frame. Asking for all colours takes 7 KiB; no
 * program goes on asking without reading.
 */
const MAX_LENGTH = 8 * 1024;
/** What Ctrl+C types. */
const INTERRUPT = "\x03";

/**
 * Programs ask the terminal for its name, a colour or the place of the cursor. A server can do so without end, and keys
 * would wait behind the answers. So those to one piece of output go together, and not all to a flood of questions.
 */
export function gatherAnswers(terminal: Terminal, isFlooded: () => boolean, send: (answers: string) => void): void {
  const { coreService } = widgetInternals(terminal);
  const trigger = coreService.triggerDataEvent.bind(coreService);
  let answers = "";
  let isInterrupted = false;
  coreService.triggerDataEvent = (text, isUserInput) => {
    if (isUserInput) {
      isInterrupted = text === INTERRUPT && (isInterrupted || isFlooded());
      return trigger(text, true);
    }
    // The program that asked is gone. Its shell would take the answers to the rest of its output for typed keys.
    isInterrupted &&= isFlooded();
    if (isInterrupted || answers.length + text.length > MAX_LENGTH) return;
    if (!answers) {
      // Runs when the terminal has read what it got so far, and before the next key.
      queueMicrotask(() => {
        send(answers);
        answers = "";
      });
    }
    answers += text;
  };
}
