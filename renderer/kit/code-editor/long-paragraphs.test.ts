/*
 * Checks that limiting paragraphs keeps Markdown parsing fast and spares the text after a long
 * one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { LanguageDescription } from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { assertSoonDone } from "../../../tests/support/processor-time.ts";
import { limitParagraphs } from "./long-paragraphs.ts";

test("a long paragraph of Markdown does not hold up the window, and what follows it has its colours", async () => {
  const support = await LanguageDescription.matchLanguageName(languages, "markdown", false)?.load();
  assert.equal(support?.language.name, "markdown");
  limitParagraphs(support.language);
  // The limit replaces the language's parser, so it is read only afterwards.
  const { parser } = support.language;
  assertSoonDone(() => parser.parse("*_".repeat(100_000)));
  const names: string[] = [];
  // The first paragraph has 20,000 characters, twice the limit, and so yields no nodes inside it.
  parser.parse(`${"*_".repeat(10_000)}\n\nsome *emphasis*`).iterate({ enter: ({ name }) => void names.push(name) });
  assert.deepEqual(names, ["Document", "Paragraph", "Paragraph", "Emphasis", "EmphasisMark", "EmphasisMark"]);
});
