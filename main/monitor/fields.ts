export const fieldsOf = (line: string): string[] => line.trim().split(/\s+/);

/**
 * Parses the number at the start of a field. Returns 0 if there is none, or if it is infinite, like "1e999", because
 * JSON would turn infinity into null.
 */
export function numberOrZero(field: string | undefined): number {
  const value = Number.parseFloat(field ?? "");
  return Number.isFinite(value) ? value : 0;
}
