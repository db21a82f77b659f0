import type { Language } from "@codemirror/language";

/** A longer paragraph of Markdown is shown without colours. */
const MAX_PARAGRAPH_LENGTH = 10_000;

interface Paragraph {
  offset: number;
  end: number;
}

interface MarkdownParser {
  configure(options: {
    parseInline: { name: string; before: string; parse(paragraph: Paragraph): number }[];
  }): Language["parser"];
}

const limited = new WeakSet<Language>();

/**
 * The time that Markdown's parser takes for a paragraph grows with the square of its length, and nothing can interrupt
 * it: a file of a megabyte could hold up the window for an hour.
 */
export function limitParagraphs(markdown: Language): void {
  if (limited.has(markdown)) return;
  limited.add(markdown);
  const parse = ({ offset, end }: Paragraph) => (end - offset > MAX_PARAGRAPH_LENGTH ? end : -1);
  const parser = (markdown.parser as unknown as MarkdownParser).configure({
    parseInline: [{ name: "LongParagraph", before: "Escape", parse }],
  });
  Object.assign(markdown, { parser });
}
