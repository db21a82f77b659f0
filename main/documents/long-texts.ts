import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { TEXT_PART_LENGTH } from "../../bridge/long-texts.ts";
import { onDocumentGone, pageCaughtUp, sendToPage } from "../ipc/pages.ts";

const MAX_TEXT_LENGTH = 16 * 1024 * 1024;

/** Sends a long text ahead of its document, and returns what is left for the document's own message. */
export async function sendLongText(windowId: number, textId: string, text: string): Promise<string> {
  if (text.length <= TEXT_PART_LENGTH) return text;
  for (let start = 0; start < text.length; start += TEXT_PART_LENGTH) {
    const part = text.slice(start, start + TEXT_PART_LENGTH);
    if (!sendToPage(windowId, IPC_CHANNELS.SFTP_TEXT_PART, textId, part)) await pageCaughtUp(windowId);
  }
  return "";
}

/** The parts of the texts that pages are sending, by window and text. */
const arriving = new Map<number, Map<string, string[]>>();

export function addTextPart(windowId: number, textId: string, part: string): void {
  const texts = arriving.get(windowId) ?? new Map<string, string[]>();
  arriving.set(windowId, texts);
  const parts = texts.get(textId) ?? [];
  texts.set(textId, parts);
  parts.push(part);
  if (parts.length * TEXT_PART_LENGTH <= MAX_TEXT_LENGTH) return;
  texts.delete(textId);
  throw new Error("remote document is too large");
}

/** Fails if nothing has arrived: an empty text in its place could be saved over the user's file. */
export function takeLongText(windowId: number, textId: string): string {
  const texts = arriving.get(windowId);
  const parts = texts?.get(textId);
  if (!parts) throw new Error("The text has not arrived");
  texts?.delete(textId);
  return parts.join("");
}

/** Forgets the texts whose page has gone before it had sent them whole. */
export const forgetUnfinishedTexts = (): void => onDocumentGone((windowId) => arriving.delete(windowId));
