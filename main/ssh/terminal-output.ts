/** Pages process text fastest in chunks of this size. */
const CHUNK_LENGTH = 64 * 1024;
/**
 * How much output may be in flight to a page. Counted per session, so that a flood in one tab does not hold up the
 * others.
 */
const MAX_IN_FLIGHT = 256 * 1024;
/** Enough for the echo of typed keys, but only a little of a flood. */
const SLOW_CHUNK_LENGTH = 4 * 1024;
/** The worker is paused when more than the first length is waiting, and resumed when less than the second is. */
const HIGH_WATER_MARK = 256 * 1024;
const LOW_WATER_MARK = 192 * 1024;

interface SessionOutput {
  waiting: string[];
  waitingLength: number;
  /** Sent, and not yet acknowledged by the page. */
  inFlight: number;
  isScheduled: boolean;
  isHeld: boolean;
  /** Whether the output is kept for the page that will take over the session. */
  isKept: boolean;
}

export interface OutputSink {
  /** Returns false if no page shows the session. */
  send(sessionId: string, text: string): boolean;
  /** Pauses or resumes the output of the session's worker. */
  hold(sessionId: string, isHeld: boolean): void;
}

/**
 * Sends the sessions' output to their pages. Output that arrives in one turn of the event loop is sent together, and
 * only a limited amount before the page has acknowledged it. The rest waits here, then in the worker, then on the
 * server.
 */
export class TerminalOutput {
  readonly #sink: OutputSink;
  readonly #sessions = new Map<string, SessionOutput>();
  #isSlow = false;

  constructor(sink: OutputSink) {
    this.#sink = sink;
  }

  push(sessionId: string, text: string): void {
    const output = this.#outputOf(sessionId);
    output.waiting.push(text);
    output.waitingLength += text.length;
    this.#adjustHold(sessionId, output);
    this.#schedule(sessionId, output);
  }

  /**
   * In slow mode, each session has only one small chunk in flight. Sessions with more output continue when their page
   * has acknowledged what is in flight.
   */
  setSlow(isSlow: boolean): void {
    this.#isSlow = isSlow;
  }

  /** The page has processed `length` characters. */
  acknowledge(sessionId: string, length: number): void {
    const output = this.#sessions.get(sessionId);
    if (!output) return;
    output.inFlight = Math.max(0, output.inFlight - length);
    if (output.waitingLength > 0) this.#send(sessionId, output);
  }

  /** Sends all waiting output, so that later events of the session arrive after it. */
  flush(sessionId: string): void {
    const output = this.#sessions.get(sessionId);
    if (output) this.#send(sessionId, output, Number.POSITIVE_INFINITY);
  }

  /**
   * Keeps all output that has not been sent yet, and all that follows, for the page that will take over the session.
   */
  keep(sessionId: string): void {
    this.#outputOf(sessionId).isKept = true;
  }

  /** Call this when a page begins to show the session. It gets the output that was kept, and all that follows. */
  deliver(sessionId: string): void {
    const output = this.#outputOf(sessionId);
    output.isKept = false;
    output.inFlight = 0;
    this.#schedule(sessionId, output);
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  #outputOf(sessionId: string): SessionOutput {
    let output = this.#sessions.get(sessionId);
    if (!output) {
      output = { waiting: [], waitingLength: 0, inFlight: 0, isScheduled: false, isHeld: false, isKept: false };
      this.#sessions.set(sessionId, output);
    }
    return output;
  }

  #schedule(sessionId: string, output: SessionOutput): void {
    if (output.isScheduled || output.waitingLength === 0) return;
    output.isScheduled = true;
    setImmediate(() => {
      output.isScheduled = false;
      this.#send(sessionId, output);
    });
  }

  /** With a limit of 1, a chunk is only sent when nothing else is in flight. */
  #send(sessionId: string, output: SessionOutput, maxInFlight = this.#isSlow ? 1 : MAX_IN_FLIGHT): void {
    const chunkLength = maxInFlight === 1 ? SLOW_CHUNK_LENGTH : CHUNK_LENGTH;
    while (output.waitingLength > 0 && output.inFlight < maxInFlight && !output.isKept) {
      const chunk = takeChunk(output, chunkLength);
      output.inFlight += chunk.length;
      if (this.#sink.send(sessionId, chunk)) continue;
      output.waiting.unshift(chunk);
      output.waitingLength += chunk.length;
      output.inFlight = 0;
      break;
    }
    this.#adjustHold(sessionId, output);
  }

  #adjustHold(sessionId: string, output: SessionOutput): void {
    const isHeld = output.waitingLength > (output.isHeld ? LOW_WATER_MARK : HIGH_WATER_MARK);
    if (isHeld === output.isHeld) return;
    output.isHeld = isHeld;
    this.#sink.hold(sessionId, isHeld);
  }
}

function takeChunk(output: SessionOutput, maxLength: number): string {
  const texts: string[] = [];
  let length = 0;
  while (output.waiting.length > 0 && length < maxLength) {
    const text = output.waiting.shift() as string;
    const part = text.slice(0, maxLength - length);
    if (part.length < text.length) output.waiting.unshift(text.slice(part.length));
    texts.push(part);
    length += part.length;
  }
  output.waitingLength -= length;
  return texts.join("");
}
