const DECIMAL_NUMBER = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

/** The finite decimal number that a text spells, if it does. */
export function readSettingNumber(text: string): number | undefined {
  const number = DECIMAL_NUMBER.test(text.trim()) ? Number(text) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

/** The allowed value nearest to what was typed; `current` when that is no number. */
export function clampSettingNumber(text: string, current: number, min: number, max: number, integer = false): number {
  const number = readSettingNumber(text);
  if (number === undefined) return current;
  return Math.min(Math.max(integer ? Math.trunc(number) : number, min), max);
}
