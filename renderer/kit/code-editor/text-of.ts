import { Text } from "@codemirror/state";
import { mapSlices } from "../../../bridge/slices.ts";

const texts = new WeakMap<Text, string>();

/**
 * A document as a string, at a cost that does not grow with its size. An edit leaves all but a few nodes of the
 * document's tree as they were, and the engine joins strings with "+" without copying them until somebody reads them.
 */
export function textOf(node: Text): string {
  let text = texts.get(node);
  if (text === undefined) {
    // biome-ignore lint/style/useTemplate: see above
    text = node.children?.map(textOf).reduce((before, after) => before + "\n" + after) ?? node.toString();
    texts.set(node, text);
  }
  return text;
}

/** The document of a text. For a long text, which may have millions of lines, use `toDocument`. */
export function toDocumentAtOnce(text: string): Text {
  const document = Text.of(text.split(/\r\n?|\n/));
  textOf(document);
  return document;
}

export async function toDocument(text: string): Promise<Text> {
  const parts = await mapSlices(text, toDocumentAtOnce);
  const document = parts.reduce((before, part) => before.append(part));
  // The joined string would be put together from its pieces when somebody reads it.
  if (!text.includes("\r")) texts.set(document, text);
  return document;
}
