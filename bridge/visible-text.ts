import { readableNames } from "./remote-names.ts";

/**
 * What a text does not show: control characters, and those that turn the writing direction or have no width. With them
 * "holiday-<U+202E>gnp.exe" reads "holiday-exe.png". The joiners U+200C and U+200D stay, since some scripts need them.
 */
const HIDDEN = /[\p{Cc}\u00AD\u061C\u180E\u200B\u200E\u200F\u2028-\u202E\u2060-\u206F\uFEFF]/gu;
const HIDDEN_IN_LINES = new RegExp(`(?![\\t\\n\\r])${HIDDEN.source}`, "gu");

const codeOf = (character: string) =>
  `[U+${(character.codePointAt(0) ?? 0).toString(16).toUpperCase().padStart(4, "0")}]`;

/** So many are enough to warn the reader. A server may send half a million, whose codes would hold up the window. */
const MAX_CODES = 10;

function showCodes(text: string, hidden: RegExp): string {
  let count = 0;
  return readableNames(text).replace(hidden, (character) => {
    count += 1;
    return count <= MAX_CODES ? codeOf(character) : "";
  });
}

/** A text for the user's eyes: what it would hide stands there as its code. Its lines and tabs stay as they are. */
export const showHidden = (text: string): string => showCodes(text, HIDDEN_IN_LINES);

/** The same for a name, which has but one line. */
export const showHiddenInName = (name: string): string => showCodes(name, HIDDEN);

const MAX_ADDRESS_LENGTH = 400;

/** An address as a browser reads it, and without the user name, which can be made to look like a host. */
export function shownAddress(address: string): string {
  const url = URL.parse(address);
  const shown = url ? Object.assign(url, { username: "", password: "" }).href : address;
  return shown.length > MAX_ADDRESS_LENGTH ? `${shown.slice(0, MAX_ADDRESS_LENGTH)}…` : shown;
}
