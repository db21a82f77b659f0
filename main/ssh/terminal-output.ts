/** Pages take text fastest in chunks of this size. */
const CHUNK_LENGTH = 64 * 1024;
/** So much may be in flight to a page, counted per session: a flood in one tab must not hold up the others. */
const MAX_IN_FLIGHT = 256 * 1024;
/** Enough for the echo of typed keys, and very little of a flood. */
const SLOW_CHUNK_LENGTH = 4 * 1024;
/** Above the first length the worker pauses, and below the second it resumes. */
const HIGH_WATER_MARK = 256 * 1024;
const LOW_WATER_MARK = 192 * 1024;

interface SessionOutput {
  waiting: string[];
  waitingLength: number;
  /** Sent, and not yet acknowledged by the page. */
  inFlight: number;
  isScheduled: boolean;
  isHeld: boolean;
  /** The session waits for the page that will take it over. */
  isKept: boolean;
}

export interface OutputSink {
  /** False when no page shows the session. */
  send(sessionId: string, text: string): boolean;
  /** Pauses or resumes the output of the session's worker. */
  hold(sessionId: string, isHeld: boolean): void;
}

/**
 * Takes the sessions' output to their pages: what comes within one turn together, and only so much ahead of what the
 * page has acknowledged. The rest waits here, then in the worker, then at the server.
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

  /** While it is slow, each session has one small chunk on its way. Who waits goes on when that is acknowledged. */
  setSlow(isSlow: boolean): void {
    this.#isSlow = isSlow;
  }

  /** The page is done with so many characters. */
  acknowledge(sessionId: string, length: number): void {
    const output = this.#sessions.get(sessionId);
    if (!output) return;
    output.inFlight = Math.max(0, output.inFlight - length);
    if (output.waitingLength > 0) this.#send(sessionId, output);
  }

  /** Sends all that waits. Later events of the session then come after its output. */
  flush(sessionId: string): void {
    const output = this.#sessions.get(sessionId);
    if (output) this.#send(sessionId, output, Number.POSITIVE_INFINITY);
  }

  /** Keeps what has not been sent yet, and all that follows, for the page that will take the session over. */
  keep(sessionId: string): void {
    this.#outputOf(sessionId).isKept = true;
  }

  /** A page begins to show the session: it gets what was kept, and all that follows. */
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
