import type { RemoteDocumentContent } from "../../bridge/records/transfers.ts";
import { getActiveSessionId, isConnected } from "../remote-fs/active-session.ts";
import { getLang } from "../remote-fs/file-types.ts";
import { generateId } from "../state/generate-id.ts";
import { notifyFailure } from "../state/notify.ts";
import { getDocument, getSessionDocuments, updateDocument, useRemoteDocumentStore } from "./document-store.ts";
import { lineEndsOf, withLineFeeds } from "./line-ends.ts";
import { asOriginal, type DocumentValues, type RemoteDocument } from "./remote-document.ts";

const EMPTY: DocumentValues = { content: "", encoding: "UTF-8", bom: "none", lineEnding: "LF" };

/** The documents whose first read is in flight. */
const pendingReads = new Set<string>();

const findOpenFile = (sessionId: string, remotePath: string) =>
  getSessionDocuments(sessionId).find((it) => it.remotePath === remotePath);

export const isFileOpen = (sessionId: string, remotePath: string): boolean =>
  findOpenFile(sessionId, remotePath) !== undefined;

/**
 * Shows a file of the active session in an editor tab. One that is open already is not read again, and neither is one
 * whose text is given.
 */
export async function openFile(remotePath: string, filename: string, text?: RemoteDocumentContent): Promise<void> {
  const sessionId = getActiveSessionId();
  if (!sessionId) return;
  const { id } = findOpenFile(sessionId, remotePath) ?? addDocument(sessionId, remotePath, filename);
  if (text && getDocument(id)?.loading) await takeText(id, text);
  useRemoteDocumentStore.getState().setActiveDocument(sessionId, id);
  await ensureLoaded(id);
}

/** Reads a document that waits for its text. That may also be one whose tab left another window during the read. */
export async function ensureLoaded(id: string): Promise<void> {
  const document = getDocument(id);
  if (!document?.loading || pendingReads.has(id)) return;
  const { sessionId } = document;
  pendingReads.add(id);
  try {
    await readDocument(id);
  } catch (error) {
    const { setDocuments, setActiveDocument } = useRemoteDocumentStore.getState();
    setDocuments((documents) => documents.filter((it) => it.id !== id));
    setActiveDocument(sessionId, (activeId) => (activeId === id ? null : activeId));
    notifyFailure("sftp.openFailed", error);
  } finally {
    pendingReads.delete(id);
  }
}

/** Takes the file's text from the server, in place of whatever the document holds. */
export async function readDocument(id: string): Promise<void> {
  const document = getDocument(id);
  if (document) await takeText(id, await window.zyravik.sftp.readDocument(document.sessionId, document.remotePath));
}

async function takeText(id: string, { version, ...read }: RemoteDocumentContent): Promise<void> {
  const values = { ...read, content: await withLineFeeds(read.content) };
  const lineEnds = await lineEndsOf(read.content, read.lineEnding);
  const readOnly = !isConnected(getDocument(id)?.sessionId ?? "");
  updateDocument(id, { ...values, ...asOriginal(values), lineEnds, version, loading: false, readOnly });
}

function addDocument(sessionId: string, remotePath: string, filename: string): RemoteDocument {
  const document = {
    id: generateId(),
    sessionId,
    remotePath,
    filename,
    language: getLang(filename),
    ...EMPTY,
    ...asOriginal(EMPTY),
    modified: false,
    loading: true,
    readOnly: !isConnected(sessionId),
  };
  useRemoteDocumentStore.getState().setDocuments((documents) => [...documents, document]);
  return document;
}
