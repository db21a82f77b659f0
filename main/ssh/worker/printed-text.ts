import { StringDecoder } from "node:string_decoder";

/**
 * Two paths fit, and the arguments of nearly every process. A window could stand still over a name of some megabytes,
 * and each name that a command prints lies in one line.
 */
const MAX_LINE_LENGTH = 16 * 1024;
const LONG_LINE = new RegExp(`(?<![^\\n\\0])([^\\n\\0]{${MAX_LINE_LENGTH}})[^\\n\\0]+`, "g");
const ELLIPSIS = "…";

/** Decodes what a command prints. Of a line that is longer than any real one, it gives only the beginning. */
export class PrintedText {
  readonly #decoder = new StringDecoder("utf8");
  /** Of the line that the last piece has ended in. */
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
