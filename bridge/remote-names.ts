/**
 * Names on a server are bytes. Most are UTF-8, but old systems have some in GBK or Latin-1. So that a name can be a
 * plain text everywhere in this program and still lead to its file, each byte that is not UTF-8 stands in it as a
 * character of its own, from U+10FE80 to U+10FEFF, which have no meaning. Should a name contain one of these, its bytes
 * are treated in the same way, so that no two names become the same text.
 */
const FIRST_CODE = 0x10fe00;
const BYTES = "\\u{10fe80}-\\u{10feff}";
const ONE_BYTE = new RegExp(`([${BYTES}])`, "u");
const EVERY_BYTE = new RegExp(ONE_BYTE, "gu");
/** The first half of each of these characters in UTF-16. */
const FIRST_HALF = "\udbff";

const byteOf = (character: string) => (character.codePointAt(0) ?? 0) & 0xff;

/** The well-formed characters of several bytes, and any other byte that is not ASCII. Each byte is one character here. */
const SEQUENCES = new RegExp(
  [
    "[\\xc2-\\xdf][\\x80-\\xbf]",
    "\\xe0[\\xa0-\\xbf][\\x80-\\xbf]",
    "\\xed[\\x80-\\x9f][\\x80-\\xbf]",
    "(?!\\xed)[\\xe1-\\xef][\\x80-\\xbf]{2}",
    "\\xf0[\\x90-\\xbf][\\x80-\\xbf]{2}",
    "[\\xf1-\\xf3][\\x80-\\xbf]{3}",
    "(?!\\xf4\\x8f[\\xba\\xbb])\\xf4[\\x80-\\x8f][\\x80-\\xbf]{2}",
    "[\\x80-\\xff]",
  ].join("|"),
  "g",
);

const decoder = new TextDecoder("utf-8", { ignoreBOM: true });
const encoder = new TextEncoder();

/** Returns the text for the bytes of a name, or of anything else that contains names. */
export function decodeNames(bytes: Uint8Array): string {
  const decoded = decoder.decode(bytes);
  if (!decoded.includes("\ufffd") && !decoded.includes(FIRST_HALF)) return decoded;
  const binary = Array.from(bytes, (byte) => String.fromCharCode(byte)).join("");
  let text = "";
  let end = 0;
  for (const { 0: sequence, index } of binary.matchAll(SEQUENCES)) {
    if (sequence.length > 1) continue;
    text += decoder.decode(bytes.subarray(end, index)) + String.fromCodePoint(FIRST_CODE + sequence.charCodeAt(0));
    end = index + 1;
  }
  return text + decoder.decode(bytes.subarray(end));
}

/** The reverse of `decodeNames`. */
export function encodeNames(text: string): Uint8Array {
  if (!text.includes(FIRST_HALF)) return encoder.encode(text);
  const parts = text.split(ONE_BYTE);
  return Uint8Array.from(parts.flatMap((part, index) => (index % 2 ? byteOf(part) : [...encoder.encode(part)])));
}

/** Replaces each byte that is not UTF-8. */
export const replaceBytes = (text: string, replacementOf: (byte: number) => string): string =>
  text.includes(FIRST_HALF) ? text.replace(EVERY_BYTE, (character) => replacementOf(byteOf(character))) : text;

/** For names that `readableNames` would make the same. */
export const codedNames = (text: string): string => replaceBytes(text, (byte) => `%${byte.toString(16).toUpperCase()}`);

/** Two bytes of GBK may also be a character of UTF-8. */
const NOT_UTF8 = new RegExp(`[\\u0080-\\u07ff${BYTES}]+`, "gu");
const gbk = new TextDecoder("gbk", { fatal: true });
const latin1 = new TextDecoder("latin1");

/** The text as people read it. Like the contents of files, names that are not UTF-8 are taken for GBK, or else Latin-1. */
export function readableNames(text: string): string {
  if (!text.includes(FIRST_HALF)) return text;
  return text.replace(NOT_UTF8, (part) => {
    if (!ONE_BYTE.test(part)) return part;
    try {
      return gbk.decode(encodeNames(part));
    } catch {
      return replaceBytes(part, (byte) => latin1.decode(Uint8Array.of(byte)));
    }
  });
}
