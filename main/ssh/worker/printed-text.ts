import { StringDecoder } from "node:string_decoder";

/**
 * Enough for two paths, and for the arguments of nearly every process. Names in a command's output can't be longer than
 * a line, and a name of several megabytes could freeze a window.
 */
const MAX_LINE_LENGTH = 16 * 1024;
const LONG_LINE = new RegExp(`(?<![^\\n\\0])([^\\n\\0]{${MAX_LINE_LENGTH}})[^\\n\\0]+`, "g");
const ELLIPSIS = "…";

/** Decodes the output of a command, and cuts lines that are longer than `MAX_LINE_LENGTH`. */
export class PrintedText {
  readonly #decoder = new StringDecoder("utf8");
  /** How much of the current line has been read so far. */
  #openLineLength = 0;

  write(bytes: Buffer): string {
    return this.#shorten(this.#decoder.write(bytes));
  }

  end(): string {
    return this.#shorten(this.#decoder.end());
  }

  #shorten(text: string): string {
    const lineEnd = text.search(/[\n\0]/);
    const restLength = lineEnd < 0 ? text.length : lineEnd;
    const room = Math.max(0, MAX_LINE_LENGTH - this.#openLineLength);
    const isCutHere = restLength > room && this.#openLineLength <= MAX_LINE_LENGTH;
    const rest = text.slice(0, Math.min(restLength, room)) + (isCutHere ? ELLIPSIS : "");
    this.#openLineLength += restLength;
    if (lineEnd < 0) return rest;
    this.#openLineLength = text.length - 1 - Math.max(text.lastIndexOf("\n"), text.lastIndexOf("\0"));
    return rest + text.slice(lineEnd).replace(LONG_LINE, `$1${ELLIPSIS}`);
  }
}
