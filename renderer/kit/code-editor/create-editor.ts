import { defaultKeymap, history, historyField, historyKeymap } from "@codemirror/commands";
import {
  Compartment,
  EditorSelection,
  EditorState,
  type Extension,
  type StateEffect,
  type Text,
  Transaction,
} from "@codemirror/state";
import { EditorView, keymap, lineNumbers, type ViewUpdate } from "@codemirror/view";
import { analysis } from "./analysis.ts";
import type { CodeEditorProps, CursorPosition } from "./code-editor.tsx";
import { documentEditing } from "./document-editing.ts";
import { createFind, type FindRequest } from "./find.ts";
import { keepLineEnds, readLineEnds, setLineEnds } from "./line-ends.ts";
import { textOf, toDocument } from "./text-of.ts";

export type Editor = ReturnType<typeof createEditor>;

export interface EditorProps extends CodeEditorProps {
  /** The value at first, as the editor holds it. */
  doc: Text;
}

/** How an editor was left. */
export interface EditorSnapshot {
  doc: Text;
  selection: EditorSelection;
  scroll: StateEffect<unknown>;
  history: unknown;
}

interface EditorSettings {
  label: string;
  wordWrap: boolean;
  readOnly: boolean;
  phrases: Extension;
}

/** The text may have become shorter since. */
function startAt(doc: Text, { line, column }: CursorPosition) {
  const { from, to } = doc.line(Math.min(line, doc.lines));
  const selection = EditorSelection.cursor(Math.min(from + column - 1, to));
  return { selection, scroll: EditorView.scrollIntoView(selection, { y: "center" }) };
}

const extensionsOf = ({ label, wordWrap, readOnly, phrases }: EditorSettings): Extension => [
  EditorView.contentAttributes.of({ "aria-label": label }),
  wordWrap ? EditorView.lineWrapping : [],
  EditorState.readOnly.of(readOnly),
  phrases,
];

export function createEditor(
  parent: HTMLElement,
  initialSettings: EditorSettings,
  currentProps: () => EditorProps,
  showFind: (request: FindRequest | null) => void,
) {
  const { doc, lineEnds, variant, isPlain, language = "", snapshot, cursor } = currentProps();
  const former = snapshot?.doc.eq(doc) ? snapshot : undefined;
  const start = former ?? (cursor && startAt(doc, cursor));
  const settings = new Compartment();
  const analysing = new Compartment();
  const undoing = new Compartment();
  const find = createFind(showFind);
  let isWrapping = initialSettings.wordWrap;
  /** The text as the owner knows it: the last that it gave or was given. */
  let knownText = textOf(doc);

  function report({ state, docChanged, selectionSet, transactions }: ViewUpdate): void {
    const { onChange } = currentProps();
    if (docChanged && !transactions.some((transaction) => transaction.annotation(Transaction.remote))) {
      knownText = textOf(state.doc);
      onChange?.(knownText, readLineEnds(state));
    }
    if (docChanged || selectionSet) reportCursor(state);
  }

  function reportCursor({ selection, doc }: EditorState): void {
    const { head } = selection.main;
    const line = doc.lineAt(head);
    currentProps().onCursorChange?.({ line: line.number, column: head - line.from + 1 });
  }

  const analyse = () =>
    analysis(language, (outcome) => {
      if (outcome === "too much") view.dispatch({ effects: analysing.reconfigure([]) });
      currentProps().onPlainChange?.(outcome === "too much");
    });

  const view = new EditorView({
    parent,
    doc,
    ...(start && { selection: start.selection, scrollTo: start.scroll }),
    extensions: [
      lineNumbers(),
      variant === "document" ? [find.extension, documentEditing(knownText, language), keepLineEnds(lineEnds)] : [],
      undoing.of([history(), former ? historyField.init(() => former.history) : []]),
      keymap.of([...defaultKeymap, ...historyKeymap]),
      settings.of(extensionsOf(initialSettings)),
      analysing.of(isPlain ? [] : analyse()),
      EditorView.updateListener.of(report),
      // The browser moves the caret when the text is drawn anew while the focus is elsewhere. This puts it back.
      EditorView.domEventObservers({ focus: (_event, focused) => focused.focus() }),
    ],
  });

  if (start) reportCursor(view.state);

  return {
    view,
    /** Call this while the editor is still in the page. */
    snapshot: (): EditorSnapshot => ({
      doc: view.state.doc,
      selection: view.state.selection,
      scroll: view.scrollSnapshot(),
      history: view.state.field(historyField, false),
    }),
    openFind: (withReplace: boolean) => void find.open(view, withReplace),
    /** Puts in a text that the user did not type. Undoing begins anew with it, or old lines would get into it. */
    async setText(text: string) {
      if (text === knownText) return;
      knownText = text;
      // What was typed from now on would go with the old text.
      view.dispatch({ effects: undoing.reconfigure(EditorState.readOnly.of(true)) });
      const insert = await toDocument(text);
      if (knownText !== text) return;
      view.dispatch({
        changes: { from: 0, to: view.state.doc.length, insert },
        effects: [undoing.reconfigure(history()), setLineEnds.of(currentProps().lineEnds)],
        annotations: [Transaction.addToHistory.of(false), Transaction.remote.of(true)],
      });
    },
    configure(changed: EditorSettings) {
      const effects = [settings.reconfigure(extensionsOf(changed))];
      if (changed.wordWrap === isWrapping) {
        view.dispatch({ effects });
        return;
      }
      isWrapping = changed.wordWrap;
      // Only a view that begins anew estimates the heights of the other kind of lines. It would draw a line of
      // megabytes as a whole otherwise.
      effects.push(analysing.reconfigure(analyse()));
      view.setState(view.state.update({ effects }).state);
      view.dispatch({ effects: EditorView.scrollIntoView(view.state.selection.main) });
    },
  };
}
