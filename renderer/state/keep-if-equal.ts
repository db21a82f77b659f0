/** What was read again, or the record held so far when nothing changed, so that nothing is drawn anew. */
export const keepIfEqual = <Value>(held: Value, read: Value): Value =>
  JSON.stringify(held) === JSON.stringify(read) ? held : read;
