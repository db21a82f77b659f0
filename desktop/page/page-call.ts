/** The kinds of calls from a page to the desktop. Each call begins with this letter. */
export const PageCall = {
  opened: "o",
  message: "m",
  messagePart: "p",
  shape: "s",
  filesNear: "f",
  outside: "x",
} as const;

/** Sends the desktop one text: a letter of `PageCall` and what belongs to it. */
export type CallDesktop = (text: string) => void;
