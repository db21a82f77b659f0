import { type TextKey, unfilledText, useText } from "./index.ts";
import type { Values } from "./keys.ts";

/**
 * Shows a text in which "<strong>" and "</strong>" mark what stands out. The text is split at its markers before the
 * values go in, so that a value holding markup is shown as it was typed.
 */
export function EmphasisedText<Key extends TextKey>(props: { textKey: Key; values: Values<Key>[0] }) {
  useText(); // draws the text again in a new language
  const values: Readonly<Record<string, string | number>> = props.values ?? {};
  const [before, emphasised, after] = unfilledText(props.textKey)
    .split(/<\/?strong>/)
    .map((part) => part.replace(/{{(\w+)}}/g, (_, name: string) => String(values[name])));
  return (
    <>
      {before}
      <strong>{emphasised}</strong>
      {after}
    </>
  );
}
