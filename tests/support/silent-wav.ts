/** Ten minutes of silence in the simplest of formats. None of its bytes is above 127, so a text can hold it. */
export function silentWav(): string {
  const [rate, length] = [8000, 0x494000];
  const numbers = (...values: number[]) => {
    const bytes = Buffer.alloc(4 * values.length);
    for (const [index, value] of values.entries()) bytes.writeUInt32LE(value, 4 * index);
    return bytes.toString("latin1");
  };
  // One channel of plain samples, each of one byte.
  const format = numbers(16, 0x10001, rate, rate, 0x80001);
  return `RIFF${numbers(36 + length)}WAVEfmt ${format}data${numbers(length)}${"\x7f".repeat(length)}`;
}
