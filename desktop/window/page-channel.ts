import type { Session } from "../browser/connection.ts";

/** Large enough for 64 KiB of terminal output with its escapes. Larger pieces are copied more often on their way. */
const PIECE_LENGTH = 96 * 1024;
const MIN_COMMENT_LENGTH = 4096;
/**
 * Finds whatever could end a comment. A browser might drop characters other than printable ASCII from between the star
 * and the slash.
 */
const COMMENT_END = /\*[^ -~]*\//;
/** More pieces in flight would not be faster. Messages that wait here can still be combined into one piece. */
const MAX_PIECES_IN_FLIGHT = 8;

interface Waiting {
  text: string;
  bytes: number;
}

/**
 * Returns the source code for a text. Long texts are sent as a comment, because the browser skips a comment in half the
 * time that it takes to parse a string, which matters in a flood of terminal output. A text that could end the comment
 * is sent as a string, so that no part of it is ever run as code.
 */
function toSource(text: string): string {
  const fitsComment = text.length >= MIN_COMMENT_LENGTH && !COMMENT_END.test(text) && text.isWellFormed();
  return fitsComment ? `()=>{/*:${text}*/}` : JSON.stringify(text);
}

/** Sends messages to one page, in order. Short ones are combined, and long ones are split. */
export class PageChannel {
  readonly #page: Session;
  readonly #receiverName: string;
  #queue: Waiting[] = [];
  /** How much of the queue's first message has been sent. */
  #sentLength = 0;
  #piecesInFlight = 0;
  /** The script context of the document that receives the messages, or null while there is none. */
  #contextId: number | null = null;
  #hasEnded = false;
  #unreadBytes = 0;
  readonly #waitingForPage: (() => void)[] = [];
  #waitingSenders: { maxBytes: number; resolve: () => void }[] = [];

  constructor(page: Session, receiverName: string) {
    this.#page = page;
    this.#receiverName = receiverName;
  }

  get unreadBytes(): number {
    return this.#unreadBytes;
  }

  send(text: string): void {
    if (this.#hasEnded) return;
    const bytes = Buffer.byteLength(text);
    this.#queue.push({ text, bytes });
    this.#unreadBytes += bytes;
    this.#flush();
  }

  caughtUp(maxBytes: number): Promise<void> {
    if (this.#unreadBytes <= maxBytes) return Promise.resolve();
    return new Promise((resolve) => this.#waitingSenders.push({ maxBytes, resolve }));
  }

  /** Completes when the next document receives messages, or when the page has been closed. */
  opened(): Promise<void> {
    this.#hasEnded = false;
    return new Promise((resolve) => this.#waitingForPage.push(resolve));
  }

  /** Call this when a new document is ready. It receives what was sent since `close`, or since the beginning. */
  open(contextId: number): void {
    if (this.#contextId !== null) this.close();
    this.#hasEnded = false;
    this.#contextId = contextId;
    for (const resolve of this.#waitingForPage.splice(0)) resolve();
    this.#flush();
  }

  /** Call this when no other document will follow, unless `load` is called again. */
  end(): void {
    this.close();
    this.#hasEnded = true;
    for (const resolve of this.#waitingForPage.splice(0)) resolve();
  }

  /** Call this when the document is gone. Messages that it has not received are dropped. */
  close(): void {
    this.#contextId = null;
    this.#queue = [];
    this.#sentLength = 0;
    this.#piecesInFlight = 0;
    this.#unreadBytes = 0;
    this.#wakeSenders();
  }

  #flush(): void {
    while (this.#contextId !== null && this.#queue.length > 0 && this.#piecesInFlight < MAX_PIECES_IN_FLIGHT) {
      this.#sendPiece(this.#contextId);
    }
  }

  #sendPiece(contextId: number): void {
    const texts: string[] = [];
    let room = PIECE_LENGTH;
    let finishedBytes = 0;
    let finishedCount = 0;
    for (const { text, bytes } of this.#queue) {
      const part = text.slice(this.#sentLength, this.#sentLength + room);
      texts.push(part);
      room -= part.length;
      this.#sentLength += part.length;
      if (this.#sentLength < text.length) break;
      this.#sentLength = 0;
      finishedBytes += bytes;
      finishedCount++;
      if (room <= 0) break;
    }
    this.#queue.splice(0, finishedCount);
    this.#piecesInFlight++;

    const expression = `${this.#receiverName}([${texts.map(toSource)}],${finishedCount < texts.length})`;
    const settle = () => {
      if (this.#contextId !== contextId) return;
      this.#piecesInFlight--;
      this.#unreadBytes -= finishedBytes;
      this.#wakeSenders();
      this.#flush();
    };
    // A failure means that the document is gone, so there is nothing to repeat.
    this.#page.send("Runtime.evaluate", { expression, contextId, silent: true }).then(settle, settle);
  }

  #wakeSenders(): void {
    const ready = this.#waitingSenders.filter(({ maxBytes }) => this.#unreadBytes <= maxBytes);
    this.#waitingSenders = this.#waitingSenders.filter((sender) => !ready.includes(sender));
    for (const { resolve } of ready) resolve();
  }
}
