import {
  ensureSyntaxTree,
  foldable,
  getIndentation,
  IndentContext,
  indentUnit,
  LanguageDescription,
  language,
  matchBrackets,
  syntaxTree,
} from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { EditorState, type Extension } from "@codemirror/state";
import { classHighlighter, highlightTree } from "@lezer/highlight";
import { limitParagraphs } from "./long-paragraphs.ts";

/** How long one answer may parse. The next one goes on from there, so that the editor hears from its worker. */
const PARSE_SLICE_MS = 100;
const MAX_SLICES = 50;
/** The time that the browser takes to lay out a line grows faster than the number of its pieces. */
const MAX_PIECES_IN_LINE = 2000;
const MAX_PIECES = 20_000;

const SPECIAL_CHARACTERS =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
  /[\0-\x08\x0a-\x1f\x7f-\x9f\xad\u061c\u200b\u200e\u200f\u2028\u2029\u202d\u202e\u2066\u2067\u2069\ufeff\ufff9-\ufffc]/g;

/** They have no colour of their own, and would double the number of pieces. */
const UNCOLOURED = new Set(["tok-punctuation", "tok-variableName"]);

export interface Range {
  from: number;
  to: number;
}

export interface TextOptions {
  text: string;
  /** A name or an alias; an unknown one has no grammar. */
  language: string;
  tabSize: number;
  indentUnit: string;
}

export interface Question {
  /** Since the question before. */
  changes: (Range & { insert: string })[];
  /** The parts of the text that are drawn, in order. */
  drawn: Range[];
  head: number;
}

export interface Mark extends Range {
  className: string;
}

export interface Fold extends Range {
  /** Where the line begins that stays. */
  line: number;
}

export interface Analysed {
  marks: Mark[];
  /** Characters that would not be seen, or would turn the writing direction. */
  signs: { at: number; code: number }[];
  folds: Fold[];
  /** How far a line is indented that the user begins at the cursor. */
  indent?: { at: number; columns: number };
  commentTokens: unknown;
}

/** An "unfinished" answer asks for the question to be repeated. */
export type Answer = Analysed | "unfinished" | "too much";

/**
 * Parses a text that is being edited. No grammar can be interrupted, and for some texts one needs hours, so this belongs
 * in a worker.
 */
export class TextAnalysis {
  readonly #options: TextOptions;
  readonly #grammar: Extension;
  #state: EditorState | undefined;
  #slices = 0;

  private constructor(options: TextOptions, grammar: Extension) {
    this.#options = options;
    this.#grammar = grammar;
  }

  static async create(options: TextOptions): Promise<TextAnalysis> {
    const support = await LanguageDescription.matchLanguageName(languages, options.language, false)?.load();
    if (support?.language.name === "markdown") limitParagraphs(support.language);
    return new TextAnalysis(options, support ?? []);
  }

  answer({ changes, drawn, head }: Question): Answer {
    const state = this.#parse(this.#edit(changes), drawn.at(-1)?.to ?? 0);
    if (!state) return ++this.#slices > MAX_SLICES ? "too much" : "unfinished";
    this.#slices = 0;
    const pieces = findPieces(state, drawn);
    if (!pieces) return "too much";
    const columns = getIndentation(new IndentContext(state, { simulateBreak: head }), head);
    return {
      marks: [...pieces.marks, ...findBrackets(state, head)],
      signs: pieces.signs,
      folds: findFolds(state, drawn),
      indent: columns === null ? undefined : { at: head, columns },
      commentTokens: state.languageDataAt("commentTokens", head)[0],
    };
  }

  /** Returns the state that has the syntax up to this position, or undefined if that takes longer than a slice. */
  #parse(state: EditorState, end: number): EditorState | undefined {
    if (!state.facet(language)) return state;
    const tree = ensureSyntaxTree(state, end, PARSE_SLICE_MS);
    if (!tree) return undefined;
    // A state shows only the syntax that was there when it was made.
    if (tree !== syntaxTree(state)) this.#state = state.update({}).state;
    return this.#state;
  }

  #edit(changes: Question["changes"]): EditorState {
    const { text, tabSize, indentUnit: unit } = this.#options;
    this.#state ??= EditorState.create({
      doc: text,
      extensions: [this.#grammar, EditorState.tabSize.of(tabSize), indentUnit.of(unit)],
    });
    if (changes.length > 0) this.#state = this.#state.update({ changes }).state;
    return this.#state;
  }
}

/** Returns null if there are more than the browser lays out quickly. */
function findPieces(state: EditorState, drawn: Range[]): Pick<Analysed, "marks" | "signs"> | null {
  const marks: Mark[] = [];
  const signs: Analysed["signs"] = [];
  for (const { from, to } of drawn) {
    const addMark = (from: number, to: number, className: string) => {
      if (!UNCOLOURED.has(className)) marks.push({ from, to, className });
    };
    highlightTree(syntaxTree(state), classHighlighter, addMark, from, to);
    for (const { index, 0: character } of state.sliceDoc(from, to).matchAll(SPECIAL_CHARACTERS)) {
      if (character !== "\n") signs.push({ at: from + index, code: character.charCodeAt(0) });
    }
  }
  const positions = [...marks.map(({ from }) => from), ...signs.map(({ at }) => at)].sort((one, other) => one - other);
  const isTooMuch = positions.some((from, index) => {
    const next = positions[index + MAX_PIECES_IN_LINE];
    return next !== undefined && next <= state.doc.lineAt(from).to;
  });
  return isTooMuch || positions.length > MAX_PIECES ? null : { marks, signs };
}

/** The bracket at the cursor and the one that belongs to it. */
function findBrackets(state: EditorState, head: number): Mark[] {
  const places = [
    [head, -1],
    [head - 1, 1],
    [head, 1],
    [head + 1, -1],
  ] as const;
  for (const [place, direction] of places) {
    const found = place >= 0 && place <= state.doc.length && matchBrackets(state, place, direction);
    if (!found) continue;
    const className = found.matched ? "cm-matchingBracket" : "cm-nonmatchingBracket";
    return [found.start, found.end].flatMap((range) => (range ? { from: range.from, to: range.to, className } : []));
  }
  return [];
}

function findFolds(state: EditorState, drawn: Range[]): Fold[] {
  const folds = new Map<number, Fold>();
  for (const { from, to } of drawn) {
    for (let line = state.doc.lineAt(from); ; line = state.doc.line(line.number + 1)) {
      const fold = foldable(state, line.from, line.to);
      if (fold) folds.set(line.from, { ...fold, line: line.from });
      if (line.to >= to) break;
    }
  }
  return [...folds.values()];
}
