import { indentLess, indentMore } from "@codemirror/commands";
import { foldGutter, foldKeymap, indentUnit } from "@codemirror/language";
import { EditorState, type Extension } from "@codemirror/state";
import { type Command, highlightActiveLine, highlightActiveLineGutter, keymap } from "@codemirror/view";
import type { Translate } from "../../texts/index.ts";
import { haveFoldsChanged } from "./analysis.ts";

/** How much of a text is read to find out whether it is indented with tabs. */
const INDENT_SAMPLE_LENGTH = 65_536;

/** What editing a whole file needs beyond a field. */
export function documentEditing(text: string, language?: string): Extension {
  const usesTabs = language === "makefile" || /^\t/m.test(text.slice(0, INDENT_SAMPLE_LENGTH));
  return [
    EditorState.tabSize.of(2),
    indentUnit.of(usesTabs ? "\t" : "  "),
    foldGutter({ markerDOM: foldMarker, foldingChanged: haveFoldsChanged }),
    highlightActiveLine(),
    highlightActiveLineGutter(),
    keymap.of([{ key: "Tab", run: insertIndent, shift: indentLess }, ...foldKeymap]),
  ];
}

/** The few words that the editor's packages show by themselves. */
export const editorPhrases = (t: Translate): Extension =>
  EditorState.phrases.of({
    "folded code": t("editor.foldedCode"),
    unfold: t("editor.unfold"),
    "Control character": t("editor.controlCharacter"),
    "current match": t("editor.currentMatch"),
    "on line": t("sftp.line"),
    "replaced match on line $": t("editor.replacedOnLine", { line: "$" }),
    "replaced $ matches": t("editor.replacedMatches", { matches: "$" }),
  });

const insertIndent: Command = (view) => {
  const { state } = view;
  if (state.readOnly || !state.selection.main.empty) return indentMore(view);
  view.dispatch(state.replaceSelection(state.facet(indentUnit)), { scrollIntoView: true, userEvent: "input" });
  return true;
};

function foldMarker(isOpen: boolean): HTMLElement {
  const marker = document.createElement("span");
  marker.className = isOpen ? "code-editor__fold is-open" : "code-editor__fold";
  return marker;
}
