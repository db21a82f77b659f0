import { TEXT_PART_LENGTH } from "../../bridge/long-texts.ts";
import type { KeptTab, TabState } from "../../bridge/records/windows.ts";
import type { RemoteDocument } from "../documents/remote-document.ts";
import { generateId } from "../state/generate-id.ts";
import type { SftpTabSnapshot } from "./sftp-snapshot.ts";

/** The ids under which the core has got the long texts of a tab's documents, by document. */
type LongTexts = [documentId: string, textId: string][];

const changeDocuments = <State extends Partial<TabState>>(
  state: State,
  change: (document: RemoteDocument) => RemoteDocument,
): State => {
  const snapshot = state.sftpSnapshot as SftpTabSnapshot | undefined;
  return { ...state, sftpSnapshot: snapshot && { ...snapshot, documents: snapshot.documents?.map(change) } };
};

/**
 * Sends the long texts of a copy ahead of it, in parts between which the window answers. Returns the copy without them.
 */
export async function sendLongTexts(copy: TabState): Promise<[TabState, LongTexts]> {
  const texts: LongTexts = [];
  const { documents = [] } = (copy.sftpSnapshot ?? {}) as Partial<SftpTabSnapshot>;
  for (const { id, content } of documents) {
    if (content.length <= TEXT_PART_LENGTH) continue;
    const textId = generateId();
    for (let start = 0; start < content.length; start += TEXT_PART_LENGTH) {
      await window.zyravik.sftp.sendTextPart(textId, content.slice(start, start + TEXT_PART_LENGTH));
    }
    texts.push([id, textId]);
  }
  const sent = new Set(texts.map(([id]) => id));
  return [
    changeDocuments(copy, (document) => (sent.has(document.id) ? { ...document, content: "" } : document)),
    texts,
  ];
}

/** What the former page has kept, whole again. */
export function withLongTexts({ longTexts = [], ...kept }: KeptTab): KeptTab {
  const texts = new Map(longTexts);
  return changeDocuments(kept, (document) => ({ ...document, content: texts.get(document.id) ?? document.content }));
}
