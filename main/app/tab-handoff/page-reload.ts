import { IPC_CHANNELS } from "../../../bridge/catalogue.ts";
import type { KeptTab, TabState } from "../../../bridge/records/windows.ts";
import { sessionAccess } from "../../ipc/access.ts";
import { registerHandle, registerOn } from "../../ipc/frame.ts";
import { onSessionHandedOff } from "../../ipc/hand-off.ts";
import { onPageGone } from "../../ipc/pages.ts";
import { sshManager } from "../../ssh/manager.ts";
import { onSessionOpened } from "../../ssh/scopes.ts";
import { keepSessionOutput, readRecentOutput } from "../../ssh/session-handlers.ts";

/** What a page has left of each of its tabs for the page that follows it in the same window. */
const keptStates = new Map<string, { pageId: number; state: TabState }>();
/** By page. */
const openTabs = new Map<number, string>();

/**
 * Brings a page that is loaded again, or comes back after a crash, into the state of the one before it. A page that
 * knows that it will go leaves its tabs whole. Any other has left only what cannot be had elsewhere, such as unsaved
 * text; its terminals begin with what their sessions have printed last.
 */
export function registerPageReloadHandlers(): void {
  registerHandle(IPC_CHANNELS.SYSTEM_HOLD_SESSIONS, ({ pageId }) =>
    sessionAccess.ownedBy(pageId).forEach(keepSessionOutput),
  );
  registerHandle(IPC_CHANNELS.SYSTEM_KEEP_TAB, ({ pageId }, sessionId, state) => {
    keptStates.set(sessionId, { pageId, state });
  });
  registerHandle(IPC_CHANNELS.SYSTEM_FETCH_KEPT_TAB, ({ pageId }, sessionId): KeptTab => {
    const kept = keptStates.get(sessionId);
    const state = kept?.pageId === pageId ? kept.state : undefined;
    if (state?.terminalBuffer) return { ...state, isTerminalWhole: true };
    const terminalBuffer = readRecentOutput(sessionId);
    return { ...state, terminalBuffer, terminalSize: sshManager.terminalSize(sessionId), isTerminalWhole: false };
  });
  registerOn(IPC_CHANNELS.SYSTEM_KEEP_OPEN_TABS, ({ pageId }, tabs) => void openTabs.set(pageId, tabs));
  registerHandle(IPC_CHANNELS.SYSTEM_FETCH_OPEN_TABS, ({ pageId }) => openTabs.get(pageId) ?? null);
  onPageGone((pageId) => openTabs.delete(pageId));
  // From then on the session prints in its new terminal, and the old one is out of date.
  onSessionHandedOff((sessionId) => {
    const kept = keptStates.get(sessionId);
    if (kept) kept.state = { ...kept.state, terminalBuffer: "" };
  });
  onSessionOpened((sessionId, scope) => scope.defer(() => keptStates.delete(sessionId)));
}
