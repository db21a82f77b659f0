import { useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { SLICE_LENGTH } from "../../../bridge/slices.ts";
import { useText } from "../../texts/index.ts";
import type { CodeEditorProps } from "./code-editor.tsx";
import { createEditor, type Editor, type EditorProps } from "./create-editor.ts";
import { editorPhrases } from "./document-editing.ts";
import { EditorLoading } from "./editor-loading.tsx";
import type { FindRequest } from "./find.ts";
import { FindPanel } from "./find-panel.tsx";
import { toDocument, toDocumentAtOnce } from "./text-of.ts";

/** The editor inside `CodeEditor`; it is loaded with its packages. */
export default function Widget(props: CodeEditorProps) {
  const t = useText();
  const { value } = props;
  const [doc, setDoc] = useState(() => (value.length > SLICE_LENGTH ? undefined : toDocumentAtOnce(value)));
  useEffect(() => {
    if (!doc) void toDocument(value).then(setDoc);
  }, [doc, value]);
  return doc ? <LoadedEditor {...props} doc={doc} /> : <EditorLoading text={t("editor.loading")} />;
}

function LoadedEditor(props: EditorProps) {
  const { label, value, wordWrap = false, readOnly = false, variant, ref } = props;
  const t = useText();
  const place = useRef<HTMLDivElement>(null);
  const editor = useRef<Editor>(null);
  const [find, setFind] = useState<FindRequest | null>(null);
  // Given new phrases, even equal ones, the editor's view begins anew.
  const phrases = useMemo(() => editorPhrases(t), [t]);
  const settings = useMemo(() => ({ label, wordWrap, readOnly, phrases }), [label, wordWrap, readOnly, phrases]);
  const newest = useRef({ props, settings });
  useEffect(() => {
    newest.current = { props, settings };
  });

  useEffect(() => {
    const { props, settings } = newest.current;
    const created = createEditor(place.current as HTMLElement, settings, () => newest.current.props, setFind);
    editor.current = created;
    if (props.autoFocus) created.view.focus();
    return () => created.view.destroy();
  }, []);

  // Later the editor is no longer in the page, and does not know how far it was scrolled.
  useLayoutEffect(
    () => () => {
      if (editor.current) newest.current.props.onLeave?.(editor.current.snapshot());
    },
    [],
  );

  useEffect(() => void editor.current?.setText(value), [value]);
  useEffect(() => editor.current?.configure(settings), [settings]);
  useImperativeHandle(
    ref,
    () => ({
      focus: () => editor.current?.view.focus(),
      find: () => editor.current?.openFind(false),
      findAndReplace: () => editor.current?.openFind(true),
    }),
    [],
  );

  const ownKeys = variant === "document" ? "Control+F Control+H" : undefined;
  return (
    <div ref={place} className="code-editor__place" aria-keyshortcuts={ownKeys}>
      {find && createPortal(<FindPanel request={find} readOnly={readOnly} />, find.container)}
    </div>
  );
}
