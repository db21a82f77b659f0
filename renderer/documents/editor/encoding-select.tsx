import type { RemoteDocumentEncoding } from "../../../bridge/records/transfers.ts";
import { Select, type SelectOption } from "../../kit/select/select.tsx";
import { useText } from "../../texts/index.ts";
import { updateDocument } from "../document-store.ts";
import type { RemoteDocument } from "../remote-document.ts";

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

/** How the document is written when it is saved. */
export function EncodingSelect({ document }: { document: RemoteDocument }) {
  const t = useText();
  const { id, encoding, readOnly, loading } = document;
  return (
    <span className="editor-view__encoding">
      {t("sftp.encoding")}
      <Select
        density="inline"
        ariaLabel={t("extract.encoding")}
        value={encoding}
        options={ENCODINGS}
        disabled={readOnly || loading}
        onChange={(chosen) => updateDocument(id, { encoding: chosen })}
      />
    </span>
  );
}
