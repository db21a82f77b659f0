import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import { LanguageDescription, syntaxHighlighting } from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { Compartment, EditorState, type Extension, Transaction } from "@codemirror/state";
import { EditorView, keymap, lineNumbers, type ViewUpdate } from "@codemirror/view";
import { classHighlighter } from "@lezer/highlight";
import type { CodeEditorProps } from "./code-editor.tsx";
import { documentEditing } from "./document-editing.ts";
import { createFind, type FindRequest } from "./find.ts";
import { limitParagraphs } from "./long-paragraphs.ts";
import { textOf } from "./text-of.ts";

export type Editor = ReturnType<typeof createEditor>;

interface EditorSettings {
  label: string;
  wordWrap: boolean;
  readOnly: boolean;
  phrases: Extension;
}

export function createEditor(
  parent: HTMLElement,
  currentProps: () => CodeEditorProps,
  showFind: (request: FindRequest | null) => void,
) {
  const { value, variant, language } = currentProps();
  const settings = new Compartment();
  const grammar = new Compartment();
  const find = createFind(showFind);
  let wantedLanguage: string | undefined;
  /** The text as the owner knows it: the last that it gave or was given. */
  let knownText = value;

  function report({ state, docChanged, selectionSet, transactions }: ViewUpdate): void {
    const { onChange, onCursorChange } = currentProps();
    if (docChanged && !transactions.some((transaction) => transaction.annotation(Transaction.remote))) {
      knownText = textOf(state.doc);
      onChange?.(knownText);
    }
    if (docChanged || selectionSet) {
      const { head } = state.selection.main;
      const line = state.doc.lineAt(head);
      onCursorChange?.({ line: line.number, column: head - line.from + 1 });
    }
  }

  const view = new EditorView({
    parent,
    doc: value,
    extensions: [
      lineNumbers(),
      variant === "document" ? [find.extension, documentEditing(value, language)] : [],
      history(),
      keymap.of([...defaultKeymap, ...historyKeymap]),
      syntaxHighlighting(classHighlighter),
      settings.of([]),
      grammar.of([]),
      EditorView.updateListener.of(report),
    ],
  });
  // Fills the cache, so that the first key takes no longer than the others.
  textOf(view.state.doc);

  return {
    view,
    openFind: (withReplace: boolean) => void find.open(view, withReplace),
    /** Puts in a text that the user did not type, so that undoing does not take it away. */
    setText(text: string) {
      if (text === knownText) return;
      knownText = text;
      const changes = { from: 0, to: view.state.doc.length, insert: text };
      view.dispatch({ changes, annotations: [Transaction.addToHistory.of(false), Transaction.remote.of(true)] });
    },
    configure({ label, wordWrap, readOnly, phrases }: EditorSettings) {
      const extensions = [
        EditorView.contentAttributes.of({ "aria-label": label }),
        wordWrap ? EditorView.lineWrapping : [],
        EditorState.readOnly.of(readOnly),
        phrases,
      ];
      view.dispatch({ effects: settings.reconfigure(extensions) });
    },
    async setLanguage(name = "") {
      wantedLanguage = name;
      const support = await LanguageDescription.matchLanguageName(languages, name, false)?.load();
      if (support?.language.name === "markdown") limitParagraphs(support.language);
      if (wantedLanguage === name) view.dispatch({ effects: grammar.reconfigure(support ?? []) });
    },
  };
}
