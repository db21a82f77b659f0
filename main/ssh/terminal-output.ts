/** Pages take text fastest in pieces of this size. */
const PIECE_LENGTH = 64 * 1024;
/** So much may be on its way to a page, counted per session: a flood in one tab must not hold up the others. */
const MAX_ON_THE_WAY = 256 * 1024;
/** Above the first length the worker holds back, and below the second it goes on. */
const HOLD_ABOVE = 256 * 1024;
const GO_ON_BELOW = 64 * 1024;

interface SessionOutput {
  waiting: string[];
  waitingLength: number;
  /** Sent, and not yet taken in by the page. */
  onTheWay: number;
  isScheduled: boolean;
  isHeld: boolean;
  /** The session is moving from one window to another. */
  isKept: boolean;
}

export interface OutputWays {
  /** False when no page shows the session. */
  send(sessionId: string, text: string): boolean;
  /** Tells the session's worker to keep its output, or to go on. */
  hold(sessionId: string, isHeld: boolean): void;
}

/**
 * Takes the sessions' output to their pages: what comes within one turn together, and only so much ahead of what the
 * page has taken in. The rest waits here, then in the worker, then at the server.
 */
export class TerminalOutput {
  readonly #ways: OutputWays;
  readonly #sessions = new Map<string, SessionOutput>();

  constructor(ways: OutputWays) {
    this.#ways = ways;
  }

  push(sessionId: string, text: string): void {
    const output = this.#outputOf(sessionId);
    output.waiting.push(text);
    output.waitingLength += text.length;
    this.#adjustHold(sessionId, output);
    this.#schedule(sessionId, output);
  }

  /** The page is done with so many characters. */
  taken(sessionId: string, length: number): void {
    const output = this.#sessions.get(sessionId);
    if (!output) return;
    output.onTheWay = Math.max(0, output.onTheWay - length);
    if (output.waitingLength > 0) this.#send(sessionId, output);
  }

  /** Sends all that waits. What is told about the session afterwards then comes after its output. */
  flush(sessionId: string): void {
    const output = this.#sessions.get(sessionId);
    if (output) this.#send(sessionId, output, Number.POSITIVE_INFINITY);
  }

  /** Keeps the output from now on for the page that will take the session over. */
  keep(sessionId: string): void {
    this.flush(sessionId);
    this.#outputOf(sessionId).isKept = true;
  }

  /** A page begins to show the session: it gets what was kept, and all that follows. */
  deliver(sessionId: string): void {
    const output = this.#outputOf(sessionId);
    output.isKept = false;
    output.onTheWay = 0;
    this.#schedule(sessionId, output);
  }

  forget(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  #outputOf(sessionId: string): SessionOutput {
    let output = this.#sessions.get(sessionId);
    if (!output) {
      output = { waiting: [], waitingLength: 0, onTheWay: 0, isScheduled: false, isHeld: false, isKept: false };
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

  #send(sessionId: string, output: SessionOutput, maxOnTheWay = MAX_ON_THE_WAY): void {
    while (output.waitingLength > 0 && output.onTheWay < maxOnTheWay && !output.isKept) {
      const piece = takePiece(output);
      output.onTheWay += piece.length;
      if (this.#ways.send(sessionId, piece)) continue;
      output.waiting.unshift(piece);
      output.waitingLength += piece.length;
      output.onTheWay = 0;
      break;
    }
    this.#adjustHold(sessionId, output);
  }

  #adjustHold(sessionId: string, output: SessionOutput): void {
    const isHeld = output.waitingLength > (output.isHeld ? GO_ON_BELOW : HOLD_ABOVE);
    if (isHeld === output.isHeld) return;
    output.isHeld = isHeld;
    this.#ways.hold(sessionId, isHeld);
  }
}

function takePiece(output: SessionOutput): string {
  const texts: string[] = [];
  let length = 0;
  while (output.waiting.length > 0 && length < PIECE_LENGTH) {
    const text = output.waiting.shift() as string;
    const part = text.slice(0, PIECE_LENGTH - length);
    if (part.length < text.length) output.waiting.unshift(text.slice(part.length));
    texts.push(part);
    length += part.length;
  }
  output.waitingLength -= length;
  return texts.join("");
}
