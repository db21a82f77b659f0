import { isUtf8 } from "node:buffer";
import { setImmediate } from "node:timers/promises";
import iconv from "iconv-lite";
import { coreFailure } from "../../bridge/error-kinds.ts";
import type { RemoteDocumentContent, RemoteDocumentEncoding } from "../../bridge/records/transfers.ts";
import { mapSlices, SLICE_LENGTH } from "../../bridge/slices.ts";

type DecodedDocument = Omit<RemoteDocumentContent, "version">;
type Bom = DecodedDocument["bom"];
type LineEnding = DecodedDocument["lineEnding"];

const BYTE_ORDER_MARKS = [
  { bom: "utf8", encoding: "UTF-8", bytes: Buffer.of(0xef, 0xbb, 0xbf) },
  { bom: "utf16le", encoding: "UTF-16LE", bytes: Buffer.of(0xff, 0xfe) },
  { bom: "utf16be", encoding: "UTF-16BE", bytes: Buffer.of(0xfe, 0xff) },
] as const;

const LINE_BREAKS: Record<LineEnding, string> = { LF: "\n", CRLF: "\r\n", CR: "\r" };

/** The first name of each encoding is the one that iconv-lite uses. */
const ENCODING_ALIASES: Record<RemoteDocumentEncoding, [codec: iconv.Encoding, ...others: string[]]> = {
  "UTF-8": ["utf8", "utf-8"],
  "UTF-16LE": ["utf16le", "utf-16le"],
  "UTF-16BE": ["utf16be", "utf-16be"],
  GB18030: ["gb18030"],
  GBK: ["gbk"],
  GB2312: ["gb2312"],
  Big5: ["big5"],
  Shift_JIS: ["shiftjis", "shift-jis", "sjis"],
  "Latin-1": ["latin1", "latin-1", "iso88591", "iso-8859-1"],
};

/** Replaces bytes that could not be decoded. */
const REPLACEMENT_CHARACTER = "\uFFFD";

/** Never fails. The hint is used only if the bytes have no byte order mark and are not valid UTF-8. */
export async function decodeRemoteDocument(bytes: Buffer, hint?: string): Promise<DecodedDocument> {
  const { bom, encoding, content: body } = detectEncoding(bytes, hint);
  const content = await decode(body, encoding);
  return { content, encoding, bom, lineEnding: detectLineEnding(content) };
}

/**
 * Fails if the encoding cannot represent the text. A byte order mark is written only if it belongs to the encoding.
 * Without a line ending, every line break stays as it is.
 */
export async function encodeRemoteDocument(
  text: string,
  encoding: RemoteDocumentEncoding,
  bom: Bom,
  lineEnding?: LineEnding,
): Promise<Buffer> {
  const lineBreak = lineEnding && LINE_BREAKS[lineEnding];
  const content = lineBreak ? (await mapSlices(text, (slice) => slice.replace(/\r\n?|\n/g, lineBreak))).join("") : text;
  const bytes = await encode(content, encoding);
  const readBack = await decode(bytes, encoding);
  if (readBack !== content) throw unencodableError(content, readBack, encoding);
  const mark = BYTE_ORDER_MARKS.find((mark) => mark.bom === bom && mark.encoding === encoding);
  return mark ? Buffer.concat([mark.bytes, bytes]) : bytes;
}

/** Whether a text may have been decoded from bytes that saving it would destroy. */
export const hasReplacementCharacter = (text: string): boolean => text.includes(REPLACEMENT_CHARACTER);

/** Fails if saving `text` would overwrite undecodable bytes of `original` with replacement characters. */
export async function assertNoUndecodedBytes(
  text: string,
  original: Buffer,
  { savedAs, hint }: { savedAs: RemoteDocumentEncoding; hint?: string },
): Promise<void> {
  const index = text.indexOf(REPLACEMENT_CHARACTER);
  if (index < 0) return;
  const { bom, encoding, content: body } = detectEncoding(original, hint);
  const decoded = await decode(body, encoding);
  // The file may contain real replacement characters. They are encoded as the same bytes again, so nothing is lost.
  if (!decoded.includes(REPLACEMENT_CHARACTER) || (await encode(decoded, encoding)).equals(body)) return;
  // An earlier save may have used an encoding that cannot be detected from the file's bytes.
  const ownCount = bom === "none" ? await countOwnReplacementCharacters(body, savedAs) : 0;
  if (countOf(REPLACEMENT_CHARACTER, text) <= ownCount) return;
  throw undecodedError(text, index);
}

async function countOwnReplacementCharacters(bytes: Buffer, encoding: RemoteDocumentEncoding): Promise<number> {
  const decoded = await decode(bytes, encoding);
  return (await encode(decoded, encoding)).equals(bytes) ? countOf(REPLACEMENT_CHARACTER, decoded) : 0;
}

export function detectLineEnding(text: string): LineEnding {
  const pairs = countOf("\r\n", text);
  const lineFeeds = countOf("\n", text) - pairs;
  const returns = countOf("\r", text) - pairs;
  if (pairs > 0 && pairs >= lineFeeds && pairs >= returns) return "CRLF";
  return returns > lineFeeds ? "CR" : "LF";
}

function detectEncoding(bytes: Buffer, hint?: string): { bom: Bom; encoding: RemoteDocumentEncoding; content: Buffer } {
  const mark = BYTE_ORDER_MARKS.find((mark) => mark.bytes.equals(bytes.subarray(0, mark.bytes.length)));
  if (mark) return { bom: mark.bom, encoding: mark.encoding, content: bytes.subarray(mark.bytes.length) };
  if (isUtf8(bytes)) return { bom: "none", encoding: "UTF-8", content: bytes };
  const hinted = normalizeRemoteDocumentEncoding(hint);
  return { bom: "none", encoding: hinted === "UTF-8" ? "GBK" : hinted, content: bytes };
}

function normalizeRemoteDocumentEncoding(hint = ""): RemoteDocumentEncoding {
  const alias = hint.toLowerCase().replace(/[\s_]/g, "");
  const encodings = Object.keys(ENCODING_ALIASES) as RemoteDocumentEncoding[];
  return encodings.find((encoding) => ENCODING_ALIASES[encoding].includes(alias)) ?? "UTF-8";
}

/*
 * Both work in slices, because all sessions wait meanwhile: megabytes of a binary file, read as Chinese, take long.
 */

async function encode(text: string, encoding: RemoteDocumentEncoding): Promise<Buffer> {
  const encoder = iconv.getEncoder(ENCODING_ALIASES[encoding][0]);
  const parts = await mapSlices(text, (slice) => encoder.write(slice));
  return Buffer.concat([...parts, encoder.end() ?? Buffer.alloc(0)]);
}

async function decode(bytes: Buffer, encoding: RemoteDocumentEncoding): Promise<string> {
  const decoder = decoderOf(encoding);
  let text = "";
  for (let start = 0; start < bytes.length; start += SLICE_LENGTH) {
    if (start > 0) await setImmediate();
    text += decoder.write(bytes.subarray(start, start + SLICE_LENGTH));
  }
  return text + (decoder.end() ?? "");
}

function decoderOf(encoding: RemoteDocumentEncoding): iconv.DecoderStream {
  if (!encoding.startsWith("UTF-16")) return iconv.getDecoder(ENCODING_ALIASES[encoding][0], { stripBOM: false });
  // iconv-lite would silently drop an incomplete last character of UTF-16.
  const decoder = new TextDecoder(encoding, { ignoreBOM: true });
  return { write: (bytes) => decoder.decode(bytes, { stream: true }), end: () => decoder.decode() };
}

function countOf(part: string, text: string): number {
  let count = 0;
  for (let index = text.indexOf(part); index >= 0; index = text.indexOf(part, index + 1)) count++;
  return count;
}

function unencodableError(text: string, readBack: string, encoding: RemoteDocumentEncoding): Error {
  let index = 0;
  while (text[index] === readBack[index]) index++;
  const [character] = text.slice(index, index + 2);
  if (character === REPLACEMENT_CHARACTER) return undecodedError(text, index);
  return coreFailure("第 {} 行的字符“{}”无法用 {} 编码保存，请删除它或改用其他编码", {
    values: [lineOf(text, index), character, encoding],
  });
}

const undecodedError = (text: string, index: number) =>
  coreFailure("第 {} 行含有无法解码的字节（显示为 {}），保存会破坏它们，拒绝覆盖", {
    values: [lineOf(text, index), REPLACEMENT_CHARACTER],
  });

const lineOf = (text: string, index: number) => text.slice(0, index).split(/\r\n?|\n/).length;
