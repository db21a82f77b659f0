import type { Session } from "../browser/connection.ts";

/** Holds 64 KiB of terminal output with its escapes. Lower levels copy larger pieces more often. */
const PIECE_LENGTH = 96 * 1024;
const MIN_COMMENT_LENGTH = 4096;
/** A star and a slash, also with anything but printable ASCII between them: a browser might drop that on the way. */
const COMMENT_END = /\*[^ -~]*\//;
/** More than this in flight at once gains no speed; the rest waits here, where it can be gathered. */
const MAX_PIECES_IN_FLIGHT = 8;

interface Waiting {
  text: string;
  bytes: number;
}

/**
 * A text as the page's port takes it in a script. The page skips a comment in half the time that it needs for a string,
 * which counts in a flood. A text that could end the comment never goes into one, and so never becomes code.
 */
function toSource(text: string): string {
  const fitsComment = text.length >= MIN_COMMENT_LENGTH && !COMMENT_END.test(text) && text.isWellFormed();
  return fitsComment ? `()=>{/*:${text}*/}` : JSON.stringify(text);
}

/** The messages to one page: in order, gathered when there are many, cut when they are large. */
export class PageChannel {
  readonly #page: Session;
  readonly #receiverName: string;
  #queue: Waiting[] = [];
  /** How much of the queue's first message has been sent. */
  #sentLength = 0;
  #piecesInFlight = 0;
  /** Names the document that listens; none between two documents. */
  #contextId: number | null = null;
  #hasEnded = false;
  #unreadBytes = 0;
  readonly #waitingForPage: (() => void)[] = [];
  #waitingReaders: { maxBytes: number; resolve: () => void }[] = [];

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
    return new Promise((resolve) => this.#waitingReaders.push({ maxBytes, resolve }));
  }

  /** Settles when the next document listens, or the page has gone for good. */
  opened(): Promise<void> {
    this.#hasEnded = false;
    return new Promise((resolve) => this.#waitingForPage.push(resolve));
  }

  /** A new document listens from now on. It gets what was sent since `close`, or since the beginning. */
  open(contextId: number): void {
    if (this.#contextId !== null) this.close();
    this.#hasEnded = false;
    this.#contextId = contextId;
    for (const resolve of this.#waitingForPage.splice(0)) resolve();
    this.#flush();
  }

  /** No document will listen, unless another one is loaded. */
  end(): void {
    this.close();
    this.#hasEnded = true;
    for (const resolve of this.#waitingForPage.splice(0)) resolve();
  }

  /** The document has gone, and with it all that was meant for it. */
  close(): void {
    this.#contextId = null;
    this.#queue = [];
    this.#sentLength = 0;
    this.#piecesInFlight = 0;
    this.#unreadBytes = 0;
    this.#wakeReaders();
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
      this.#wakeReaders();
      this.#flush();
    };
    // A failure means that the document has gone; its successor starts afresh.
    this.#page.send("Runtime.evaluate", { expression, contextId, silent: true }).then(settle, settle);
  }

  #wakeReaders(): void {
    const ready = this.#waitingReaders.filter(({ maxBytes }) => this.#unreadBytes <= maxBytes);
    this.#waitingReaders = this.#waitingReaders.filter((reader) => !ready.includes(reader));
    for (const { resolve } of ready) resolve();
  }
}
