import { create } from "zustand";
import type { CursorPosition } from "../kit/code-editor/code-editor.tsx";
import { getActiveSessionId, useActiveSessionId } from "../remote-fs/active-session.ts";
import { basename, isInside } from "../remote-fs/paths.ts";
import { withoutKey } from "../state/map-updates.ts";
import { onLinkLost, onLinkUp, onSessionReleased } from "../state/session-lifecycle.ts";
import { isModified, type RemoteDocument } from "./remote-document.ts";

type Documents = readonly RemoteDocument[];

interface RemoteDocumentState {
  /** Of all sessions, in the order they were opened. */
  documents: Documents;
  /** The document in front, by session. */
  activeDocumentIds: ReadonlyMap<string, string | null>;
  setDocuments(documents: Documents | ((current: Documents) => Documents)): void;
  setActiveDocument(sessionId: string, id: string | null | ((current: string | null) => string | null)): void;
  setSessionConnected(sessionId: string, isConnected: boolean): void;
  /** Puts the documents of a tab that came from another window in place of the session's own. */
  restoreSession(sessionId: string, documents: Documents, activeDocumentId?: string | null): void;
  removeSession(sessionId: string): void;
}

/** The remote files that are open in this window. They outlive the panel that shows them, and a lost link. */
export const useRemoteDocumentStore = create<RemoteDocumentState>()((set, get) => {
  const ofOtherSessions = (sessionId: string) => get().documents.filter((it) => it.sessionId !== sessionId);
  return {
    documents: [],
    activeDocumentIds: new Map(),
    setDocuments: (next) => set({ documents: typeof next === "function" ? next(get().documents) : next }),
    setActiveDocument: (sessionId, next) => {
      const ids = get().activeDocumentIds;
      const id = typeof next === "function" ? next(ids.get(sessionId) ?? null) : next;
      set({ activeDocumentIds: new Map(ids).set(sessionId, id) });
    },
    setSessionConnected: (sessionId, isConnected) =>
      set({
        documents: get().documents.map((it) => (it.sessionId === sessionId ? { ...it, readOnly: !isConnected } : it)),
      }),
    restoreSession: (sessionId, documents, activeDocumentId = null) =>
      set({
        documents: [...ofOtherSessions(sessionId), ...documents.map((it) => ({ ...it, sessionId }))],
        activeDocumentIds: new Map(get().activeDocumentIds).set(sessionId, activeDocumentId),
      }),
    removeSession: (sessionId) =>
      set({ documents: ofOtherSessions(sessionId), activeDocumentIds: withoutKey(get().activeDocumentIds, sessionId) }),
  };
});

const store = useRemoteDocumentStore.getState;

/** By document. They change with every key, which concerns nobody who follows the store. */
const cursors = new Map<string, CursorPosition>();

export const noteCursor = (id: string, cursor: CursorPosition): void => void cursors.set(id, cursor);

onLinkUp((sessionId) => store().setSessionConnected(sessionId, true));
onLinkLost((sessionId) => store().setSessionConnected(sessionId, false));
onSessionReleased((sessionId) => {
  for (const { id } of getSessionDocuments(sessionId)) cursors.delete(id);
  store().removeSession(sessionId);
});

export const getDocument = (id: string): RemoteDocument | undefined => store().documents.find((it) => it.id === id);

export const getSessionDocuments = (sessionId: string): RemoteDocument[] =>
  store()
    .documents.filter((it) => it.sessionId === sessionId)
    .map((it) => ({ ...it, cursor: cursors.get(it.id) ?? it.cursor }));

/** Returns the modified documents of these sessions, or of all. */
export const getDirtyDocuments = (sessionIds?: readonly string[]): RemoteDocument[] =>
  store().documents.filter((it) => it.modified && (sessionIds?.includes(it.sessionId) ?? true));

/** Changes a document that is still open, and works out whether it is `modified`. */
export function updateDocument(id: string, changes: Partial<Omit<RemoteDocument, "modified">>): void {
  store().setDocuments((documents) =>
    documents.map((document) => {
      if (document.id !== id) return document;
      const changed = { ...document, ...changes };
      return { ...changed, modified: isModified(changed) };
    }),
  );
}

/** Has the open documents follow an entry that this program has moved, or that lies in a directory it has moved. */
export function followMove(sessionId: string, oldPath: string, newPath: string): void {
  for (const { id, remotePath } of getSessionDocuments(sessionId)) {
    if (remotePath !== oldPath && !isInside(remotePath, oldPath)) continue;
    const path = newPath + remotePath.slice(oldPath.length);
    updateDocument(id, { remotePath: path, filename: basename(path) });
  }
}

/**
 * For a page that follows one which has crashed. A document that was not yet shown may be the reason, so it waits until
 * the user opens it, and is shown without colours then. Returns the names of those documents.
 */
export function putOffUnshownDocuments(sessionId: string): string[] {
  const unshown = getSessionDocuments(sessionId).filter(({ isPlain }) => isPlain === undefined);
  for (const { id, modified } of unshown) updateDocument(id, { isPlain: true, ...(!modified && { loading: true }) });
  const putOff = unshown.filter(({ modified }) => !modified);
  store().setActiveDocument(sessionId, (activeId) => (putOff.some(({ id }) => id === activeId) ? null : activeId));
  return putOff.map(({ filename }) => filename);
}

export const activeDocumentOf = ({ documents, activeDocumentIds }: RemoteDocumentState, sessionId = "") =>
  documents.find(({ id }) => id === activeDocumentIds.get(sessionId));

/** The document in front of the active tab's session. */
export const getActiveDocument = (): RemoteDocument | undefined => activeDocumentOf(store(), getActiveSessionId());

/** Whether the editor stands in the place of the file list. Typing does not redraw the caller. */
export function useHasActiveDocument(): boolean {
  const sessionId = useActiveSessionId();
  return useRemoteDocumentStore((state) => activeDocumentOf(state, sessionId) !== undefined);
}
