/*
 * What a remote file holds must never keep a window, and with it all its sessions, from answering. No grammar can be
 * interrupted, and for some texts it needs hours. So the page parses nothing itself: a worker finds out colours,
 * brackets, folds and indentation, another one searches. One that is stuck is ended; the text is shown plain then, and
 * the status bar says so.
 */
import { foldService, indentService, indentUnit } from "@codemirror/language";
import { ChangeSet, EditorState, type Extension, StateEffect, StateField, type Text } from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  EditorView,
  type PluginValue,
  ViewPlugin,
  type ViewUpdate,
} from "@codemirror/view";
import { watchSilence } from "./silence.ts";
import { signFor } from "./special-character.ts";
import type { Analysed, Answer, Fold, Question, TextOptions } from "./text-analysis.ts";
import { textOf } from "./text-of.ts";

/**
 * A parser that takes longer for one step is stuck. On a busy computer even a short text may need some seconds. In a
 * long one, a parser that is stuck may also take gigabytes of memory.
 */
const maxParseSeconds = ({ length }: Text): number => (length > 500_000 ? 5 : 20);

/** What the worker has said about the text. */
interface Known extends Pick<Analysed, "folds" | "commentTokens"> {
  decorations: DecorationSet;
  /** Absent after an edit. */
  indent?: Analysed["indent"];
}

const learn = StateEffect.define<Known>();

const known = StateField.define<Known>({
  create: () => ({ decorations: Decoration.none, folds: [], commentTokens: undefined }),
  update(value, { effects, changes, docChanged }) {
    for (const effect of effects) if (effect.is(learn)) return effect.value;
    return docChanged ? mapThrough(changes, value) : value;
  },
  provide: (field) => [
    EditorView.decorations.of((view) => view.state.field(field).decorations),
    foldService.of((state, lineStart) => state.field(field).folds.find(({ line }) => line === lineStart) ?? null),
    indentService.of((context, position) => {
      const { indent } = context.state.field(field);
      if (context.simulatedBreak === null) return undefined;
      if (indent?.at === context.simulatedBreak) return indent.columns;
      // The user types faster than the worker answers.
      const { text } = context.lineAt(position, -1);
      return ["{", "(", "["].includes(text.at(-1) ?? "") ? context.lineIndent(position, -1) + context.unit : undefined;
    }),
    EditorState.languageData.of((state) => {
      const { commentTokens } = state.field(field);
      return commentTokens ? [{ commentTokens }] : [];
    }),
  ],
});

function mapThrough(changes: ChangeSet, { decorations, folds, commentTokens }: Known): Known {
  const mapFold = ({ line, from, to }: Fold): Fold => ({
    line: changes.mapPos(line, -1),
    from: changes.mapPos(from),
    to: changes.mapPos(to),
  });
  return { decorations: decorations.map(changes), folds: folds.map(mapFold), commentTokens };
}

export const haveFoldsChanged = ({ startState, state }: ViewUpdate): boolean =>
  startState.field(known, false)?.folds !== state.field(known, false)?.folds;

/**
 * Colours, brackets, folding and indentation. A worker finds them out, so that no text can hold up the window. With its
 * first answer `onOutcome` is told "done". When a text is "too much", this extension has to be taken away.
 */
export const analysis = (language: string, onOutcome: OutcomeListener): Extension => [
  known,
  ViewPlugin.define((view) => new Analyst(view, language, onOutcome)),
];

type OutcomeListener = (outcome: "done" | "too much") => void;

class Analyst implements PluginValue {
  readonly #view: EditorView;
  readonly #onOutcome: OutcomeListener;
  readonly #worker = new Worker(new URL("./analysis-worker.ts", import.meta.url), { type: "module" });
  /** What has changed since the last question, or since the text that the worker began with. */
  #changes: ChangeSet;
  #isReady = false;
  #isAsking = false;
  #isOutdated = true;
  #isDone = false;
  #endWatch = () => {};

  constructor(view: EditorView, language: string, onOutcome: OutcomeListener) {
    const { doc, tabSize } = view.state;
    this.#view = view;
    this.#onOutcome = onOutcome;
    this.#changes = ChangeSet.empty(doc.length);
    this.#worker.addEventListener("message", ({ data }: MessageEvent<Answer | "ready">) => this.#receive(data));
    this.#worker.addEventListener("error", () => this.#giveUp());
    const options: TextOptions = { text: textOf(doc), language, tabSize, indentUnit: view.state.facet(indentUnit) };
    this.#worker.postMessage(options);
  }

  update({ changes, docChanged, selectionSet, viewportChanged }: ViewUpdate): void {
    if (docChanged) this.#changes = this.#changes.compose(changes);
    this.#isOutdated ||= docChanged || selectionSet || viewportChanged;
    this.#ask();
  }

  destroy(): void {
    this.#endWatch();
    this.#worker.terminate();
  }

  #giveUp(): void {
    this.#onOutcome("too much");
  }

  /** One question at a time, so that a worker that cannot keep up misses only what has been typed over. */
  #ask(): void {
    if (!this.#isReady || this.#isAsking || !this.#isOutdated) return;
    const { state, visibleRanges } = this.#view;
    const changes: Question["changes"] = [];
    this.#changes.iterChanges((from, to, _from, _to, inserted) => {
      changes.push({ from, to, insert: inserted.toString() });
    });
    const drawn = visibleRanges.map(({ from, to }) => ({ from, to }));
    this.#worker.postMessage({ changes, drawn, head: state.selection.main.head } satisfies Question);
    this.#changes = ChangeSet.empty(state.doc.length);
    this.#isAsking = true;
    this.#isOutdated = false;
    this.#endWatch = watchSilence(maxParseSeconds(state.doc), () => this.#giveUp());
  }

  #receive(answer: Answer | "ready"): void {
    this.#endWatch();
    this.#isReady = true;
    this.#isAsking = false;
    if (answer === "too much") {
      this.#giveUp();
      return;
    }
    if (answer === "unfinished") this.#isOutdated = true;
    else if (answer !== "ready") {
      this.#view.dispatch({ effects: learn.of(this.#toKnown(answer)) });
      if (!this.#isDone) this.#onOutcome("done");
      this.#isDone = true;
    }
    this.#ask();
  }

  #toKnown({ marks, signs, ...others }: Analysed): Known {
    const decorations = [
      ...marks.map(({ from, to, className }) => markFor(className).range(from, to)),
      ...signs.map(({ at, code }) => signFor(code).range(at, at + 1)),
    ];
    const value = { ...others, decorations: Decoration.set(decorations, true) };
    // The user may have typed since the question.
    return this.#changes.empty ? value : mapThrough(this.#changes, value);
  }
}

const markDecorations = new Map<string, Decoration>();

function markFor(className: string): Decoration {
  const mark = markDecorations.get(className) ?? Decoration.mark({ class: className });
  markDecorations.set(className, mark);
  return mark;
}
