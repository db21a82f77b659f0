/**
 * Returns where an arrow key, Home or End leads in a column of controls, around its ends. Undefined for other keys, and
 * while the focus is elsewhere (`place` is then -1).
 */
export function placeInColumn(key: string, place: number, count: number): number | undefined {
  if (place < 0) return undefined;
  const next = { ArrowDown: place + 1, ArrowUp: place - 1, Home: 0, End: count - 1 }[key];
  return next === undefined ? undefined : (next + count) % count;
}

/** Does the same for a row of controls of which one is chosen, where all four arrow keys count. */
export function placeAfterKey(key: string, place: number, count: number): number | undefined {
  return placeInColumn({ ArrowRight: "ArrowDown", ArrowLeft: "ArrowUp" }[key] ?? key, place, count);
}
