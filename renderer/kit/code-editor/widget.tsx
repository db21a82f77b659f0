import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import { LanguageDescription, syntaxHighlighting } from "@codemirror/language";
import { languages } from "@codemirror/language-data";
import { Compartment, Transaction } from "@codemirror/state";
import { EditorView, keymap, lineNumbers } from "@codemirror/view";
import { classHighlighter } from "@lezer/highlight";
import { useEffect, useRef } from "react";
import type { CodeEditorProps } from "./code-editor.tsx";

/** The editor inside `CodeEditor`; it is loaded with its packages. */
export default function Widget(props: CodeEditorProps) {
  const { label, value, language, wordWrap = false } = props;
  const place = useRef<HTMLDivElement>(null);
  const editor = useRef<Editor>(null);
  const newest = useRef(props);
  useEffect(() => {
    newest.current = props;
  });

  useEffect(() => {
    const created = createEditor(place.current as HTMLElement, (text) => {
      if (text !== newest.current.value) newest.current.onChange(text);
    });
    editor.current = created;
    return () => created.view.destroy();
  }, []);

  useEffect(() => editor.current?.setText(value), [value]);
  useEffect(() => editor.current?.setWordWrap(wordWrap), [wordWrap]);
  useEffect(() => void editor.current?.setLanguage(language), [language]);
  useEffect(() => editor.current?.view.contentDOM.setAttribute("aria-label", label), [label]);

  return <div ref={place} className="code-editor__place" />;
}

type Editor = ReturnType<typeof createEditor>;

function createEditor(parent: HTMLElement, onChange: (text: string) => void) {
  const wrapping = new Compartment();
  const grammar = new Compartment();
  let wantedLanguage: string | undefined;

  const view = new EditorView({
    parent,
    extensions: [
      lineNumbers(),
      history(),
      keymap.of([...defaultKeymap, ...historyKeymap]),
      syntaxHighlighting(classHighlighter),
      wrapping.of([]),
      grammar.of([]),
      EditorView.updateListener.of((update) => update.docChanged && onChange(update.state.doc.toString())),
    ],
  });

  return {
    view,
    /** Puts in a text that the user did not type, so that undoing does not take it away. */
    setText(text: string) {
      const { doc } = view.state;
      if (doc.toString() === text) return;
      const changes = { from: 0, to: doc.length, insert: text };
      view.dispatch({ changes, annotations: Transaction.addToHistory.of(false) });
    },
    setWordWrap(isWrapping: boolean) {
      view.dispatch({ effects: wrapping.reconfigure(isWrapping ? EditorView.lineWrapping : []) });
    },
    async setLanguage(name = "") {
      wantedLanguage = name;
      const support = await LanguageDescription.matchLanguageName(languages, name, false)?.load();
      if (wantedLanguage === name) view.dispatch({ effects: grammar.reconfigure(support ?? []) });
    },
  };
}
