const LETTERS = "rwxrwxrwx";

/** The nine bits of a text such as "drwxr-x---". */
export function parsePermissions(text: string): number {
  const letters = text.replace(/^[-dlsp]/, "");
  return [...LETTERS].reduce((mode, _, index) => (mode << 1) | Number(!"-?".includes(letters[index] ?? "-")), 0);
}

export const modeToOctal = (mode: number): string => (mode & 0o777).toString(8).padStart(3, "0");

export const modeToString = (mode: number): string =>
  [...LETTERS].map((letter, index) => (mode & (0o400 >> index) ? letter : "-")).join("");
