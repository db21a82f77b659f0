/**
 * Where a marker stands at the start of a line; -1 when it does not. Anywhere else it is part of a name, and any user
 * of the server can name a process or a mount point.
 */
export function indexOfMarker(text: string, marker: string, from = 0): number {
  let index = text.indexOf(marker, from);
  while (index > 0 && text[index - 1] !== "\n") index = text.indexOf(marker, index + 1);
  return index;
}

/** The text before the first marker and after it; without one, all of it comes before. */
export function cutAtMarker(text: string, marker: string): [before: string, after: string] {
  const index = indexOfMarker(text, marker);
  return index < 0 ? [text, ""] : [text.slice(0, index), text.slice(index + marker.length)];
}

export const withoutLeadingLineBreaks = (text: string): string => text.replace(/^[\r\n]+/, "");
