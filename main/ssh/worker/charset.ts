import { StringDecoder } from "node:string_decoder";
import iconv from "iconv-lite";

/** Decodes and encodes a terminal's text. In both directions, a character that was cut in two is put together again. */
export class Charset {
  readonly isUtf8: boolean;
  readonly #name: string;
  readonly #decoder: { write(bytes: Buffer): string; end(): string | undefined };
  #pendingInput = "";

  constructor(encoding = "utf8") {
    this.#name = iconv.encodingExists(encoding) ? encoding : "utf8";
    this.isUtf8 = /^utf-?8$/i.test(this.#name);
    this.#decoder = this.isUtf8 ? new StringDecoder("utf8") : iconv.getDecoder(this.#name);
  }

  decode(bytes: Buffer): string {
    return this.#decoder.write(bytes);
  }

  /** Returns what is left of a character whose rest never arrived. */
  finish(): string {
    return this.#decoder.end() ?? "";
  }

  encode(text: string): Buffer {
    const whole = this.#pendingInput + text;
    const last = whole.charCodeAt(whole.length - 1);
    const isCut = last >= 0xd800 && last < 0xdc00;
    this.#pendingInput = isCut ? whole.slice(-1) : "";
    return iconv.encode(isCut ? whole.slice(0, -1) : whole, this.#name);
  }
}
