import { useConnectionStore } from "../state/connection-store.ts";
import { logFailure } from "../state/page-log.ts";
import { releaseSession } from "../state/session-lifecycle.ts";
import type { SessionEntry } from "../state/sessions.ts";
import type { SessionTab } from "../state/tabs.ts";

/** Kept in the window's session storage, which outlives a reload of its page and nothing else. */
const STORAGE_KEY = "zyravik:open-tabs";

interface OpenTabs {
  tabs: SessionTab[];
  sessions: SessionEntry[];
  activeTabId: string | null;
}

let unclaimed: SessionEntry[] = [];

/**
 * The core keeps a window's sessions while its page loads anew. This brings their tabs back, before anything is drawn,
 * and saves them from then on.
 */
export function restoreTabs(): void {
  try {
    const { tabs, sessions, activeTabId }: OpenTabs = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? "null") ?? {
      tabs: [],
      sessions: [],
      activeTabId: null,
    };
    unclaimed = sessions;
    useConnectionStore.setState({
      tabs,
      sessions: new Map(sessions.map((session) => [session.id, session])),
      activeTabId: tabs.some(({ id }) => id === activeTabId) ? activeTabId : (tabs.at(-1)?.id ?? null),
    });
  } catch (error) {
    logFailure("tabs", error);
  }
  useConnectionStore.subscribe((state, previous) => {
    const isSame = state.tabs === previous.tabs && state.sessions === previous.sessions;
    if (!isSame || state.activeTabId !== previous.activeTabId) saveTabs(state);
  });
}

function saveTabs(state: ReturnType<typeof useConnectionStore.getState>): void {
  const tabs = state.tabs.filter((tab) => tab.kind === "session");
  const sessions = tabs.flatMap(({ sessionId }) => state.sessions.get(sessionId) ?? []);
  const open: OpenTabs = { tabs, sessions, activeTabId: state.activeTabId };
  sessionStorage.setItem(STORAGE_KEY, JSON.stringify(open));
}

/** Asks the core how the sessions of restored tabs are doing; a tab goes when its session does not exist any more. */
export async function claimSessions(): Promise<void> {
  const claimed = unclaimed;
  unclaimed = [];
  await Promise.all(claimed.map(claimSession));
}

async function claimSession(session: SessionEntry): Promise<void> {
  const { updateSession, removeTab, removeSession } = useConnectionStore.getState();
  try {
    const status = await window.zyravik.ssh.reattach(session.id);
    const isStillFailed = session.status === "error" && status === "disconnected";
    if (!isStillFailed) updateSession(session.id, { status });
  } catch {
    // The core knows nothing of it any more, so there is nothing left to show.
    for (const tab of useConnectionStore.getState().tabs) {
      if (tab.kind === "session" && tab.sessionId === session.id) removeTab(tab.id);
    }
    removeSession(session.id);
    releaseSession(session.id);
  }
}
