import { decodeNames } from "../../../bridge/remote-names.ts";

/**
 * Enough for two paths, and for the arguments of nearly every process. Names in a command's output can't be longer than
 * a line, and a name of several megabytes could freeze a window.
 */
const MAX_LINE_LENGTH = 16 * 1024;
const LONG_LINE = new RegExp(`(?<![^\\n\\0])([^\\n\\0]{${MAX_LINE_LENGTH}})[^\\n\\0]+`, "g");
const ELLIPSIS = "…";

/** Decodes the output of a command, and cuts lines that are longer than `MAX_LINE_LENGTH`. */
export class PrintedText {
  /** The beginning of a character whose other bytes have not arrived yet. */
  #cutCharacter: Buffer = Buffer.alloc(0);
  /** How much of the current line has been read so far. */
  #openLineLength = 0;

  write(bytes: Buffer): string {
    const all = this.#cutCharacter.length > 0 ? Buffer.concat([this.#cutCharacter, bytes]) : bytes;
    const end = all.length - cutLengthOf(all);
    this.#cutCharacter = all.subarray(end);
    return this.#shorten(decodeNames(all.subarray(0, end)));
  }

  end(): string {
    return this.#shorten(decodeNames(this.#cutCharacter));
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

/** Returns how many bytes at the end begin a character of UTF-8 without completing it. */
function cutLengthOf(bytes: Buffer): number {
  for (let length = 1; length <= 3; length++) {
    const byte = bytes.at(-length) ?? 0;
    const characterLength = byte < 0xc0 ? 1 : byte < 0xe0 ? 2 : byte < 0xf0 ? 3 : 4;
    if (characterLength > length) return length;
    if (characterLength > 1 || byte < 0x80) return 0;
  }
  return 0;
}
