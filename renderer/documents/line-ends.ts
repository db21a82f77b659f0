import type { RemoteDocumentContent } from "../../bridge/records/transfers.ts";
import { mapSlices } from "../../bridge/slices.ts";

const OTHER_BREAKS = { LF: /\r/, CRLF: /(?<!\r)\n|\r(?!\n)/, CR: /\n/ };
/** Stands for a pair, so that each line break is one character. */
const PAIR = "w";

/** The text as the editor will hold it, or undoing every edit would not lead back to the original. */
export async function withLineFeeds(text: string): Promise<string> {
  if (!text.includes("\r")) return text;
  return (await mapSlices(text, (slice) => slice.replace(/\r\n?/g, "\n"))).join("");
}

/** What ends each line of a text that has several kinds of line breaks; nothing for other texts. */
export async function lineEndsOf(text: string, common: RemoteDocumentContent["lineEnding"]) {
  if (!text.includes("\r")) return undefined;
  const isOther = await mapSlices(text, (slice) => OTHER_BREAKS[common].test(slice));
  if (!isOther.includes(true)) return undefined;
  const ends = await mapSlices(text, (slice) =>
    slice.replace(/\r\n|[^\r\n]+/g, (part) => (part === "\r\n" ? PAIR : "")),
  );
  return ends.join("");
}

/** The text with these line breaks in place of its line feeds. */
export async function withLineEnds(text: string, ends: string): Promise<string> {
  let next = 0;
  const breakAt = (index: number) => (ends[index] === PAIR ? "\r\n" : (ends[index] ?? "\n"));
  return (await mapSlices(text, (slice) => slice.replace(/\n/g, () => breakAt(next++)))).join("");
}
