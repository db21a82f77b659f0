import type { RefObject } from "react";
import type { RemoteDocumentEncoding } from "../../../bridge/records/transfers.ts";
import { Checkbox } from "../../kit/checkbox.tsx";
import type { CodeEditorHandle } from "../../kit/code-editor/code-editor.tsx";
import { Select, type SelectOption } from "../../kit/select/select.tsx";
import { WorkbenchButton, WorkbenchToolbar } from "../../kit/workbench-controls.tsx";
import { useText } from "../../texts/index.ts";
import { updateDocument } from "../document-store.ts";
import type { RemoteDocument } from "../remote-document.ts";
import { saveAllFiles, saveFile } from "../save-file.ts";

const ENCODINGS: SelectOption<RemoteDocumentEncoding>[] = [
  { value: "UTF-8", label: "UTF-8" },
  { value: "UTF-16LE", label: "UTF-16 LE" },
  { value: "UTF-16BE", label: "UTF-16 BE" },
  { value: "GB18030", label: "GB18030" },
  { value: "GBK", label: "GBK" },
  { value: "GB2312", label: "GB2312" },
  { value: "Big5", label: "Big5" },
  { value: "Shift_JIS", label: "Shift JIS" },
  { value: "Latin-1", label: "Latin-1" },
];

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
  const { id, modified, readOnly, loading } = document;
  const save = () => {
    // The button is about to be disabled, and would take the focus with it.
    editor.current?.focus();
    void saveFile(id);
  };
  return (
    <WorkbenchToolbar className="editor-toolbar">
      <span>{t("sftp.encoding")}</span>
      <Select
        density="compact"
        ariaLabel={t("extract.encoding")}
        value={document.encoding}
        options={ENCODINGS}
        disabled={readOnly || loading}
        onChange={(encoding) => updateDocument(id, { encoding })}
      />
      <span className="editor-toolbar__line-ending">{document.lineEnding}</span>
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
