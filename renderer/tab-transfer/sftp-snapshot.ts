import { getSessionDocuments, useRemoteDocumentStore } from "../documents/document-store.ts";
import type { RemoteDocument } from "../documents/remote-document.ts";
import { getCurrentPath, getSelectedPaths } from "../remote-fs/active-session.ts";
import { hasCompleteListing } from "../remote-fs/listings.ts";
import {
  cloneViewSnapshot,
  getSftpViewSnapshot,
  limitPathEntries,
  type PathEntries,
  rememberSftpViewSnapshot,
  SFTP_SNAPSHOT_LIMITS,
  type SftpViewSnapshot,
} from "../remote-fs/view-snapshot.ts";
import { useSftpStore } from "../state/sftp-store.ts";

/** The longest text that is sent often although the server has it too, in UTF-16 units. */
const MAX_COPIED_LENGTH = 1024 * 1024;

/** What the file manager shows of a session. Everything is capped but the documents. */
export interface SftpTabSnapshot extends SftpViewSnapshot {
  currentPath: string;
  selectedFiles: string[];
  fileCache: PathEntries[];
  documents?: RemoteDocument[];
  activeEditorId: string | null;
}

export function captureSftpSnapshot(sessionId: string): SftpTabSnapshot {
  const currentPath = getCurrentPath(sessionId);
  const { getFiles } = useSftpStore.getState();
  const listed = [...new Set([currentPath, "/"])].filter((path) => hasCompleteListing(sessionId, path));
  return limitSftpSnapshot({
    ...getSftpViewSnapshot(sessionId),
    currentPath,
    selectedFiles: [...getSelectedPaths(sessionId)],
    fileCache: listed.map((path) => ({ path, files: [...getFiles(sessionId, path)] })),
    documents: getSessionDocuments(sessionId),
    activeEditorId: useRemoteDocumentStore.getState().activeDocumentIds.get(sessionId),
  });
}

/** Leaves out what the server has too: the listings, and long texts as they were last read or saved. */
export function captureSftpCopy(sessionId: string): SftpTabSnapshot {
  const { expandedDirs = [] } = getSftpViewSnapshot(sessionId) ?? {};
  const documents = getSessionDocuments(sessionId);
  return {
    currentPath: getCurrentPath(sessionId),
    selectedFiles: [],
    fileCache: [],
    dirTreeCache: [],
    expandedDirs,
    documents: documents.map(withoutLongOriginal),
    activeEditorId: useRemoteDocumentStore.getState().activeDocumentIds.get(sessionId) ?? null,
  };
}

function withoutLongOriginal(document: RemoteDocument): RemoteDocument {
  const { modified, content, originalContent = "" } = document;
  if (Math.max(content.length, originalContent.length) <= MAX_COPIED_LENGTH) return document;
  return modified
    ? { ...document, originalContent: undefined }
    : { ...document, content: "", originalContent: "", loading: true };
}

export function restoreSftpSnapshot(sessionId: string, received: Partial<SftpTabSnapshot> | undefined): void {
  if (!received) return;
  const snapshot = limitSftpSnapshot(received);
  const { currentPath, selectedFiles, fileCache, documents, activeEditorId } = snapshot;
  const { setCurrentPath, setSyncPath, setSelectedFiles, setFiles } = useSftpStore.getState();
  rememberSftpViewSnapshot(sessionId, snapshot);
  if (currentPath) {
    setCurrentPath(sessionId, currentPath);
    setSyncPath(sessionId, currentPath);
  }
  setSelectedFiles(sessionId, selectedFiles);
  for (const { path, files } of fileCache) setFiles(sessionId, path, files);
  if (documents) useRemoteDocumentStore.getState().restoreSession(sessionId, documents, activeEditorId);
}

function limitSftpSnapshot(snapshot: Partial<SftpTabSnapshot>): SftpTabSnapshot {
  const { cachePaths, filesPerPath, selectedFiles } = SFTP_SNAPSHOT_LIMITS;
  return {
    ...cloneViewSnapshot(snapshot),
    currentPath: snapshot.currentPath ?? "",
    selectedFiles: (snapshot.selectedFiles ?? []).slice(0, selectedFiles),
    fileCache: limitPathEntries(snapshot.fileCache, cachePaths, filesPerPath),
    documents: snapshot.documents,
    activeEditorId: snapshot.activeEditorId ?? null,
  };
}
