/** The kinds of calls from a page to the desktop, each with the letter that its text begins with. */
export const PageCall = {
  opened: "o",
  message: "m",
  messagePart: "p",
  geometry: "g",
  files: "f",
  outside: "x",
} as const;

/** Sends a text to the desktop: a letter from `PageCall`, followed by the content. */
export type CallDesktop = (text: string) => void;
