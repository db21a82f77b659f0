import type { TabState } from "../../bridge/records/windows.ts";
import { confirmDirtyRemoteDocuments } from "../documents/close-file.ts";
import { getDirtyDocuments, useRemoteDocumentStore } from "../documents/document-store.ts";
import type { Confirm } from "../kit/question/confirm.ts";
import { isConnected } from "../remote-fs/active-session.ts";
import { onLeaving, saveBeforeLeaving } from "../state/before-leaving.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { endLeaving, noteLeaving } from "../state/leaving-sessions.ts";
import { logFailure } from "../state/page-log.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { sendLongTexts } from "./long-documents.ts";
import { captureTabCopy, captureTabState } from "./tab-state.ts";

const COPY_DELAY_MS = 1000;
/** Unsaved text up to this length, in UTF-16 units, is copied after `COPY_DELAY_MS`, and a longer one less often. */
const QUICKLY_COPIED_LENGTH = 1024 * 1024;

/** Grows with the unsaved text, because a copy of megabytes keeps the page and the core busy for a while. */
function copyDelayMs(sessionId: string): number {
  const length = getDirtyDocuments([sessionId]).reduce((sum, { content }) => sum + content.length, 0);
  return COPY_DELAY_MS * Math.max(1, length / QUICKLY_COPIED_LENGTH);
}

/**
 * Reloads the window's page, which then shows the same tabs again. The user is asked only if unsaved text would get
 * lost; returns false when he cancels.
 */
export async function reloadPage(confirm: Confirm): Promise<boolean> {
  const { system, ssh } = window.zyravik;
  await saveBeforeLeaving();
  isLeaving = true;
  const sessionIds = openSessionIds();
  // Whatever has been printed until then comes before the answer.
  await system.holdSessions();
  sessionIds.forEach(noteLeaving);
  const { setSessionConnected } = useRemoteDocumentStore.getState();
  const outcomes = await Promise.allSettled(
    sessionIds.map(async (sessionId) => {
      const state = await captureTabState(sessionId);
      // An edit from now on would not reach the next page.
      setSessionConnected(sessionId, false);
      await system.keepTab(sessionId, await sendLongTexts(state));
    }),
  );
  const lost = outcomes.flatMap((outcome, index) => {
    if (outcome.status === "fulfilled") return [];
    logFailure("reload", outcome.reason);
    return sessionIds[index] ?? [];
  });
  if (lost.length > 0) for (const id of sessionIds) setSessionConnected(id, isConnected(id));
  if (lost.length > 0 && !(await confirmDirtyRemoteDocuments(lost, confirm))) {
    isLeaving = false;
    sessionIds.forEach(endLeaving);
    await Promise.allSettled(sessionIds.map((sessionId) => ssh.reattach(sessionId)));
    return false;
  }
  location.reload();
  return true;
}

let isLeaving = false;

const openSessionIds = (): string[] =>
  useConnectionStore.getState().tabs.flatMap((tab) => (tab.kind === "session" ? [tab.sessionId] : []));

/**
 * Keeps a recent copy in the core's memory of what would be lost if this page crashed: unsaved text, and where the file
 * manager is. The function returned ends that.
 */
export function keepTabCopies(): () => void {
  /** Of the sessions that have changed since their last copy. */
  const timers = new Map<string, ReturnType<typeof setTimeout>>();

  function noteChange(sessionId: string): void {
    if (timers.has(sessionId)) return;
    timers.set(
      sessionId,
      setTimeout(() => sendCopy(sessionId), copyDelayMs(sessionId)),
    );
  }

  /** The copies whose long texts are on their way, one for each session. */
  const underWay = new Map<string, TabState>();

  async function sendCopy(sessionId: string, { atOnce = false } = {}): Promise<void> {
    clearTimeout(timers.get(sessionId));
    timers.delete(sessionId);
    if (isLeaving || !openSessionIds().includes(sessionId)) return;
    if (underWay.has(sessionId) && !atOnce) return noteChange(sessionId);
    const copy = captureTabCopy(sessionId);
    underWay.set(sessionId, copy);
    try {
      const state = atOnce ? copy : await sendLongTexts(copy);
      if (underWay.get(sessionId) !== copy) return; // one that was sent at once meanwhile is newer
      underWay.delete(sessionId);
      if (!isLeaving) await window.zyravik.system.keepTab(sessionId, state);
    } catch (error) {
      logFailure("tab-copy", error);
      if (underWay.get(sessionId) === copy) underWay.delete(sessionId);
    }
  }

  const subscriptions = [
    onLeaving(() => {
      // The page may be gone before a long text has been sent in parts.
      for (const sessionId of new Set([...timers.keys(), ...underWay.keys()]))
        void sendCopy(sessionId, { atOnce: true });
    }),
    useRemoteDocumentStore.subscribe(({ documents, activeDocumentIds }, before) => {
      if (documents !== before.documents) {
        const [now, then] = [new Set(documents), new Set(before.documents)];
        for (const { sessionId } of now.symmetricDifference(then)) noteChange(sessionId);
        // The page may crash as soon as it shows the document.
        if (documents.length > before.documents.length) for (const sessionId of timers.keys()) void sendCopy(sessionId);
      }
      if (activeDocumentIds !== before.activeDocumentIds) {
        for (const [sessionId, id] of activeDocumentIds) {
          if (before.activeDocumentIds.get(sessionId) !== id) noteChange(sessionId);
        }
      }
    }),
    useSftpStore.subscribe(({ currentPaths }, before) => {
      if (currentPaths === before.currentPaths) return;
      for (const [sessionId, path] of currentPaths) {
        if (before.currentPaths.get(sessionId) !== path) noteChange(sessionId);
      }
    }),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    for (const timer of timers.values()) clearTimeout(timer);
  };
}
