export const SLICE_LENGTH = 262_144;

/** Works through a long text piece by piece, so that the window answers meanwhile. No piece ends within a line break. */
export async function mapSlices<Result>(text: string, work: (slice: string) => Result): Promise<Result[]> {
  const results: Result[] = [];
  for (let start = 0; start < text.length || start === 0; ) {
    if (start > 0) await new Promise((resolve) => setTimeout(resolve));
    let end = start + SLICE_LENGTH;
    if (text[end - 1] === "\r" && text[end] === "\n") end++;
    results.push(work(text.slice(start, end)));
    start = end;
  }
  return results;
}
