import { TEXT_PART_LENGTH } from "../../bridge/long-texts.ts";
import type { TabState, WholeTabState } from "../../bridge/records/windows.ts";
import type { RemoteDocument } from "../documents/remote-document.ts";
import { generateId } from "../state/generate-id.ts";
import type { SftpTabSnapshot } from "./sftp-snapshot.ts";

/** A busy computer takes a while for each answer. */
const PARTS_IN_FLIGHT = 4;

/** Between the parts of a long text the window answers. Returns the id under which the core has it. */
async function sendLongText(text: string): Promise<string> {
  const textId = generateId();
  const { sendTextPart } = window.zyravik.sftp;
  for (let start = 0; start < text.length; ) {
    const answers: Promise<void>[] = [];
    for (; answers.length < PARTS_IN_FLIGHT && start < text.length; start += TEXT_PART_LENGTH) {
      answers.push(sendTextPart(textId, text.slice(start, start + TEXT_PART_LENGTH)));
    }
    await Promise.all(answers);
  }
  return textId;
}

/**
 * Sends the long texts of a tab's documents ahead of its state, and returns the state without them. What such a document
 * held before it was modified does not travel if that is long: its next editor cannot undo what this one has done.
 */
export async function sendLongTexts(state: TabState): Promise<TabState> {
  const snapshot = state.sftpSnapshot as SftpTabSnapshot | undefined;
  const longTextIds: [documentId: string, textId: string][] = [];
  const documents: RemoteDocument[] = [];
  for (const document of snapshot?.documents ?? []) {
    const { id, content, originalContent = "" } = document;
    const [isLong, wasLong] = [content, originalContent].map(({ length }) => length > TEXT_PART_LENGTH);
    if (isLong) longTextIds.push([id, await sendLongText(content)]);
    documents.push({ ...document, ...(isLong && { content: "" }), ...(wasLong && { originalContent: undefined }) });
  }
  return { ...state, sftpSnapshot: snapshot && { ...snapshot, documents }, longTextIds };
}

/** The state with the texts that were sent ahead. */
export function withLongTexts<State extends Partial<WholeTabState>>({ longTexts = [], ...state }: State) {
  const snapshot = state.sftpSnapshot as SftpTabSnapshot | undefined;
  const texts = new Map(longTexts);
  const documents = snapshot?.documents?.map((document) => {
    const content = texts.get(document.id);
    if (content === undefined) return document;
    return { ...document, content, ...(!document.modified && { originalContent: content }) };
  });
  return { ...state, sftpSnapshot: snapshot && { ...snapshot, documents } };
}
