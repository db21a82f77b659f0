import type { MouseEvent, RefObject } from "react";
import { Checkbox } from "../../kit/checkbox.tsx";
import type { CodeEditorHandle } from "../../kit/code-editor/code-editor.tsx";
import { WorkbenchButton, WorkbenchToolbar } from "../../kit/workbench-controls.tsx";
import { useText } from "../../texts/index.ts";
import type { RemoteDocument } from "../remote-document.ts";
import { saveAllFiles, saveFile } from "../save-file.ts";

/** The panel keeps the choice, so that it lasts while the file list is shown. */
export interface WordWrapProps {
  wordWrap: boolean;
  onWordWrapChange(wordWrap: boolean): void;
}

interface EditorToolbarProps extends WordWrapProps {
  document: RemoteDocument;
  editor: RefObject<CodeEditorHandle | null>;
}

export function EditorToolbar({ document, editor, wordWrap, onWordWrapChange }: EditorToolbarProps) {
  const t = useText();
  const { id, modified, readOnly } = document;
  const save = ({ currentTarget }: MouseEvent) => {
    // The button is about to be disabled, and the focus would be lost with it.
    if (currentTarget.matches(":focus")) editor.current?.focus();
    void saveFile(id);
  };
  return (
    <WorkbenchToolbar className="editor-toolbar">
      <WorkbenchButton onClick={() => editor.current?.find()}>{t("sftp.searchTooltip")}</WorkbenchButton>
      <WorkbenchButton onClick={() => editor.current?.findAndReplace()}>{t("sftp.replace")}</WorkbenchButton>
      <Checkbox label={t("sftp.autoWrap")} checked={wordWrap} onChange={onWordWrapChange} />
      <WorkbenchButton variant="primary" disabled={!modified || readOnly} onClick={save}>
        {t("sftp.save")}
      </WorkbenchButton>
      <WorkbenchButton variant="secondary" disabled={readOnly} onClick={() => void saveAllFiles()}>
        {t("sftp.saveAll")}
      </WorkbenchButton>
    </WorkbenchToolbar>
  );
}
