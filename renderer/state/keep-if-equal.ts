/** The value that was read, or the old one if both are equal, so that no view is drawn again. */
export const keepIfEqual = <Value>(held: Value, read: Value): Value =>
  JSON.stringify(held) === JSON.stringify(read) ? held : read;
