/**
 * Where an arrow key, Home or End leads in a row of controls of which one is chosen, around the ends. None for other
 * keys, and while the focus is elsewhere (`place` is then -1).
 */
export function placeAfterKey(key: string, place: number, count: number): number | undefined {
  if (place < 0) return undefined;
  const next = {
    ArrowDown: place + 1,
    ArrowRight: place + 1,
    ArrowUp: place - 1,
    ArrowLeft: place - 1,
    Home: 0,
    End: count - 1,
  }[key];
  return next === undefined ? undefined : (next + count) % count;
}
