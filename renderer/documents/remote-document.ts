import type { RemoteDocumentContent, RemoteDocumentVersion } from "../../bridge/records/transfers.ts";
import type { CursorPosition } from "../kit/code-editor/code-editor.tsx";

/** All that a save writes. */
export type DocumentValues = Omit<RemoteDocumentContent, "version">;

/**
 * A remote file in an editor tab, as plain data that can move to another window. Every line break of its text is a line
 * feed; a save writes `lineEnding` for it, or what `lineEnds` says of each. The "original" fields hold the values as last
 * read or saved.
 */
export interface RemoteDocument extends DocumentValues {
  id: string;
  sessionId: string;
  remotePath: string;
  filename: string;
  language: string;
  /** For a text that has several kinds of line breaks, the one that ends each line. */
  lineEnds?: string | undefined;
  /** Missing for a long text that comes from a page which has crashed. It counts as modified until it is saved. */
  originalContent?: string;
  originalEncoding: DocumentValues["encoding"];
  originalBom: DocumentValues["bom"];
  originalLineEnding: DocumentValues["lineEnding"];
  modified: boolean;
  /** Until the first read has returned. */
  loading: boolean;
  /** While its session is not connected. */
  readOnly: boolean;
  version?: RemoteDocumentVersion;
  /** Whether it is too much for colours. Unknown until the editor has shown it. */
  isPlain?: boolean;
  /** Where its editor was left in another window. */
  cursor?: CursorPosition | undefined;
}

export const asOriginal = ({ content, encoding, bom, lineEnding }: DocumentValues) => ({
  originalContent: content,
  originalEncoding: encoding,
  originalBom: bom,
  originalLineEnding: lineEnding,
});

export const isModified = (document: RemoteDocument): boolean =>
  document.encoding !== document.originalEncoding ||
  document.bom !== document.originalBom ||
  document.lineEnding !== document.originalLineEnding ||
  document.content !== document.originalContent;
