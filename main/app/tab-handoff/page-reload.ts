/*
 * A page is loaded anew after an import, from its error screen and after a crash, while its sessions live on. From the
 * moment when the old document has gone, the core holds their output and events until the next one claims them
 * (`renderer/tab-transfer/reopened-tabs.ts`). A page that knows that it will go leaves the same state as for a move to
 * another window. After a crash there are only the copies of unsaved text that it sent after each change, and the last
 * 256 KiB that each session has printed.
 *
 * All of this stays in memory. Answers go only to the document that asked for them.
 */
import { IPC_CHANNELS } from "../../../bridge/catalogue.ts";
import type { KeptTab, TabState, WholeTabState } from "../../../bridge/records/windows.ts";
import { takeLongText } from "../../documents/long-texts.ts";
import { sessionAccess } from "../../ipc/access.ts";
import { registerHandle, registerOn } from "../../ipc/frame.ts";
import { onSessionHandedOff } from "../../ipc/hand-off.ts";
import { onPageGone } from "../../ipc/pages.ts";
import { sshManager } from "../../ssh/manager.ts";
import { onSessionOpened } from "../../ssh/scopes.ts";
import { keepSessionOutput, readRecentOutput } from "../../ssh/session-handlers.ts";

/** The state of tabs that a page has saved for the next page in the same window, by session id. */
const keptStates = new Map<string, { windowId: number; state: WholeTabState }>();
/** The open tabs and the layout of each window as a text that only pages read, by page id. */
const openTabs = new Map<number, string>();
/** What was typed into the open dialogs of each window, by page id. It may be a password: never store or log it. */
const openDialogs = new Map<number, string>();

/** Puts the long texts of a tab's documents, which the window's page has sent before, with its state. */
export const takeLongTexts = (windowId: number, { longTextIds = [], ...state }: TabState): WholeTabState => ({
  ...state,
  longTexts: longTextIds.map(([documentId, textId]) => [documentId, takeLongText(windowId, textId)]),
});

/** Keeps the state for the next page in the same window. */
export function keepTabState(sessionId: string, windowId: number, state: WholeTabState): void {
  keptStates.set(sessionId, { windowId, state });
}

/**
 * Restores the tabs when a page is reloaded, on purpose or after a crash. Before a planned reload, the page saves the
 * complete state of each tab. After a crash, there is only what the page had to save earlier, such as unsaved text, and
 * the terminals begin with the last output of their sessions.
 */
export function registerPageReloadHandlers(): void {
  registerHandle(IPC_CHANNELS.SYSTEM_HOLD_SESSIONS, ({ windowId }) =>
    sessionAccess.ownedBy(windowId).forEach(keepSessionOutput),
  );
  registerHandle(IPC_CHANNELS.SYSTEM_KEEP_TAB, ({ windowId }, sessionId, state) =>
    keepTabState(sessionId, windowId, takeLongTexts(windowId, state)),
  );
  registerHandle(IPC_CHANNELS.SYSTEM_FETCH_KEPT_TAB, ({ windowId }, sessionId): KeptTab => {
    const kept = keptStates.get(sessionId);
    const state = kept?.windowId === windowId ? kept.state : undefined;
    if (state?.terminalBuffer) return { ...state, isTerminalWhole: true };
    const terminalBuffer = readRecentOutput(sessionId);
    return { ...state, terminalBuffer, terminalSize: sshManager.terminalSize(sessionId), isTerminalWhole: false };
  });
  registerOn(IPC_CHANNELS.SYSTEM_KEEP_OPEN_TABS, ({ windowId }, tabs) => void openTabs.set(windowId, tabs));
  registerHandle(IPC_CHANNELS.SYSTEM_FETCH_OPEN_TABS, ({ windowId }) => openTabs.get(windowId) ?? null);
  registerOn(IPC_CHANNELS.SYSTEM_KEEP_DIALOGS, ({ windowId }, dialogs) => void openDialogs.set(windowId, dialogs));
  registerHandle(IPC_CHANNELS.SYSTEM_FETCH_DIALOGS, ({ windowId }) => openDialogs.get(windowId) ?? "");
  onPageGone((windowId) => {
    openTabs.delete(windowId);
    openDialogs.delete(windowId);
  });
  // From now on the session's output goes to another terminal, so the saved one is out of date. The new page also saves
  // the documents again, which must not be done once more after a crash.
  onSessionHandedOff((sessionId) => {
    const kept = keptStates.get(sessionId);
    if (kept) kept.state = { ...kept.state, terminalBuffer: "", documentsInSaving: [] };
  });
  onSessionOpened((sessionId, scope) => scope.defer(() => keptStates.delete(sessionId)));
}
