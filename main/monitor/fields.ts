export const fieldsOf = (line: string): string[] => line.trim().split(/\s+/);

/** The number that a field begins with, or 0. A server's "1e999" would reach the page as null. */
export function numberOrZero(field: string | undefined): number {
  const value = Number.parseFloat(field ?? "");
  return Number.isFinite(value) ? value : 0;
}
