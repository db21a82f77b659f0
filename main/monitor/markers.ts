/**
 * The position of a marker at the start of a line, or -1. Matches elsewhere in a line are ignored, because any user of
 * the server can put the marker into the name of a process or a mount point.
 */
export function indexOfMarker(text: string, marker: string, from = 0): number {
  let index = text.indexOf(marker, from);
  while (index > 0 && text[index - 1] !== "\n") index = text.indexOf(marker, index + 1);
  return index;
}

/** Splits the text at the first marker. Without a marker, `before` is the whole text. */
export function cutAtMarker(text: string, marker: string): [before: string, after: string] {
  const index = indexOfMarker(text, marker);
  return index < 0 ? [text, ""] : [text.slice(0, index), text.slice(index + marker.length)];
}

export const withoutLeadingLineBreaks = (text: string): string => text.replace(/^[\r\n]+/, "");
