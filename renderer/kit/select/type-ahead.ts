import type { SelectOption } from "./select.tsx";

/** Keys less than this apart form one word, in milliseconds. */
const WORD_PAUSE_MS = 700;

/** Collects the letters typed and finds the first option that begins with them. */
export class TypeAhead {
  private query = "";
  private typedAt = 0;

  find(character: string, options: readonly SelectOption[], now = Date.now()): SelectOption | undefined {
    this.query = (now - this.typedAt < WORD_PAUSE_MS ? this.query : "") + character.toLocaleLowerCase();
    this.typedAt = now;
    return options.find((option) => !option.disabled && option.label.toLocaleLowerCase().startsWith(this.query));
  }
}

export function isTypeAheadKey(event: { key: string; ctrlKey: boolean; metaKey: boolean; altKey: boolean }): boolean {
  return event.key.length === 1 && !event.ctrlKey && !event.metaKey && !event.altKey;
}
