import type { KeptTab } from "../../bridge/records/windows.ts";
import { putOffUnshownDocuments, useRemoteDocumentStore } from "../documents/document-store.ts";
import { showFailure } from "../sessions/session-events.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { releaseSession } from "../state/session-lifecycle.ts";
import type { SessionEntry } from "../state/sessions.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import type { TabEntry } from "../state/tabs.ts";
import { isDetachedWindow } from "../state/window-kind.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { loadTerminals } from "../terminal/use-terminal-screen.ts";
import { t } from "../texts/index.ts";
import { withLongTexts } from "./long-documents.ts";
import { restoreSessionView, saveAgain } from "./tab-state.ts";
import { restoreRunningTransfers } from "./transfer-rows.ts";

/** Kept in the window's session storage, which outlives a planned reload but not the browser. */
const STORAGE_KEY = "zyravik:open-tabs";
/** Set after a crash of the page or the whole browser. The copy in the core is then the one to use. */
const isReopened = new URLSearchParams(location.search).has("reopened");

/** The stores that hold the layout of the window. */
const LAYOUT_STORES = [
  {
    store: useAppStore,
    fields: ["sidebarVisible", "sftpPanelVisible", "terminalVisible", "quickCmdPanelVisible"],
  },
  { store: useWorkbenchStore, fields: ["sidebarWidth", "bottomPanelHeight", "sendMode"] },
  { store: useSftpStore, fields: ["syncEnabled"] },
] as { store: typeof useAppStore; fields: (keyof ReturnType<typeof useAppStore.getState>)[] }[];

/** What the page before was saving, by session. */
const inSaving = new Map<string, Pick<KeptTab, "documentsInSaving">>();
/** The names of documents that were just being opened when the page before crashed. */
const documentsPutOff: string[] = [];

interface OpenTabs {
  tabs: TabEntry[];
  sessions: SessionEntry[];
  activeTabId: string | null;
  layout?: object[];
}

/**
 * The core keeps a window's sessions while its page reloads. This brings their tabs back as they were, before
 * anything is drawn, and keeps note of them from then on.
 */
export async function restoreTabs(): Promise<void> {
  try {
    const stored = isReopened ? await window.zyravik.system.fetchOpenTabs() : sessionStorage.getItem(STORAGE_KEY);
    const open: OpenTabs | null = JSON.parse(stored || "null");
    // Loads the code for terminals early, because it takes the longest. A failure is reported when a terminal needs it.
    if (open?.sessions.length || isDetachedWindow) loadTerminals().catch(() => {});
    if (open) await showTabs(open);
  } catch (error) {
    logFailure("tabs", error);
  }
  // Before the first frame is drawn, so that the window is not drawn twice.
  if (!isDetachedWindow) useConnectionStore.getState().ensureEmptyTab();
  useConnectionStore.subscribe((state, previous) => {
    const isSame = state.tabs === previous.tabs && state.sessions === previous.sessions;
    if (!isSame || state.activeTabId !== previous.activeTabId) saveTabs();
  });
  for (const { store, fields } of LAYOUT_STORES) {
    store.subscribe((state, previous) => fields.some((field) => state[field] !== previous[field]) && saveTabs());
  }
}

async function showTabs({ tabs, sessions, activeTabId, layout = [] }: OpenTabs): Promise<void> {
  for (const [index, { store }] of LAYOUT_STORES.entries()) store.setState(layout[index] ?? {});
  await Promise.all(sessions.map(restoreView));
  useConnectionStore.setState({
    tabs,
    sessions: new Map(sessions.map((session) => [session.id, session])),
    activeTabId: tabs.some(({ id }) => id === activeTabId) ? activeTabId : (tabs.at(-1)?.id ?? null),
  });
}

async function restoreView({ id, status }: SessionEntry): Promise<void> {
  try {
    const { terminalBuffer, terminalSize, isTerminalWhole, ...state } = withLongTexts(
      await window.zyravik.system.fetchKeptTab(id),
    );
    inSaving.set(id, state);
    const terminal = { text: terminalBuffer, size: terminalSize, isRecentOutput: !isTerminalWhole };
    restoreSessionView(id, state, terminal, status);
    if (isReopened) documentsPutOff.push(...putOffUnshownDocuments(id));
  } catch (error) {
    logFailure("tabs", error); // `claimSessions` finds out whether the session is still there
  }
}

function saveTabs(): void {
  const { tabs, sessions, activeTabId } = useConnectionStore.getState();
  const open: OpenTabs = {
    tabs,
    sessions: tabs.flatMap((tab) => (tab.kind === "session" ? (sessions.get(tab.sessionId) ?? []) : [])),
    activeTabId,
    layout: LAYOUT_STORES.map(({ store, fields }) => {
      const state = store.getState();
      return Object.fromEntries(fields.map((field) => [field, state[field]]));
    }),
  };
  const text = JSON.stringify(open);
  if (text === sessionStorage.getItem(STORAGE_KEY)) return;
  sessionStorage.setItem(STORAGE_KEY, text);
  window.zyravik.system.keepOpenTabs(text);
}

/**
 * During a reload or an error screen, the window misses the events of its sessions. This asks the core for their state,
 * and has it send their events again. A session that does not exist any more loses its tab.
 */
export async function claimSessions(): Promise<void> {
  for (const filename of documentsPutOff.splice(0)) {
    notify("warning", t("remoteDocument.notReopened", { filename }));
  }
  await Promise.all(Array.from(useConnectionStore.getState().sessions.values(), claimSession));
}

async function claimSession(session: SessionEntry): Promise<void> {
  const { updateSession, removeTab, removeSession } = useConnectionStore.getState();
  try {
    const status = await window.zyravik.ssh.reattach(session.id);
    // The events that the core has kept for this page have arrived before the answer.
    const { status: shownStatus, error, refusal } = useConnectionStore.getState().sessions.get(session.id) ?? session;
    if (status !== "disconnected" || !error) updateSession(session.id, { status });
    else if (shownStatus === "connecting") showFailure(session.id, error, refusal?.kind, refusal?.jumpHost);
    useRemoteDocumentStore.getState().setSessionConnected(session.id, status === "connected");
    restoreRunningTransfers(session.id).catch((error) => logFailure("transfers", error));
    saveAgain(inSaving.get(session.id) ?? {});
    inSaving.delete(session.id);
  } catch {
    // The core knows nothing of it any more, so there is nothing left to show.
    for (const tab of useConnectionStore.getState().tabs) {
      if (tab.kind === "session" && tab.sessionId === session.id) removeTab(tab.id);
    }
    removeSession(session.id);
    releaseSession(session.id);
  }
}
