import type { StateCreator } from "zustand";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { ConnectionState } from "./connection-store.ts";
import { generateId } from "./generate-id.ts";

/** Shows the welcome view. It has no title of its own: the view looks `app.newTab` up in the language of the moment. */
export interface EmptyTab {
  id: string;
  kind: "empty";
}

export interface SessionTab {
  id: string;
  kind: "session";
  title: string;
  sessionId: string;
  icon: ConnectionConfig["type"];
  pinned?: boolean;
}

export type TabEntry = EmptyTab | SessionTab;

export interface TabSlice {
  /** From left to right. */
  tabs: TabEntry[];
  activeTabId: string | null;
  /** Inserts the tab, without a position at the end, and shows it. */
  addTab(tab: TabEntry, position?: number): void;
  addEmptyTab(): string;
  /** Gives a window without tabs an empty one; returns the first tab's id. */
  ensureEmptyTab(): string;
  /** Opens a session in the empty tab it was started from; returns whether that tab was there and empty. */
  replaceEmptyTab(id: string, tab: Omit<SessionTab, "id">): boolean;
  removeTab(id: string): void;
  setActiveTab(id: string): void;
  /** Changes a session tab; empty tabs stay as they are. */
  updateTab(id: string, updates: Partial<Omit<SessionTab, "id" | "kind">>): void;
}

/** The session that the tab in front shows; none while that tab is empty. */
export function sessionInFront({ tabs, activeTabId }: Pick<TabSlice, "tabs" | "activeTabId">): string | undefined {
  const tab = tabs.find(({ id }) => id === activeTabId);
  return tab?.kind === "session" ? tab.sessionId : undefined;
}

export const findSessionTab = ({ tabs }: Pick<TabSlice, "tabs">, sessionId: string): SessionTab | undefined =>
  tabs.find((tab): tab is SessionTab => tab.kind === "session" && tab.sessionId === sessionId);

export const tabSlice: StateCreator<ConnectionState, [], [], TabSlice> = (set, get) => ({
  tabs: [],
  activeTabId: null,
  addTab: (tab, position) =>
    set(({ tabs }) => ({ tabs: tabs.toSpliced(position ?? tabs.length, 0, tab), activeTabId: tab.id })),
  addEmptyTab: () => {
    const id = generateId();
    get().addTab({ id, kind: "empty" });
    return id;
  },
  ensureEmptyTab: () => get().tabs[0]?.id ?? get().addEmptyTab(),
  replaceEmptyTab: (id, tab) => {
    const { tabs } = get();
    if (!tabs.some((listed) => listed.id === id && listed.kind === "empty")) return false;
    set({ tabs: tabs.map((listed) => (listed.id === id ? { ...tab, id } : listed)), activeTabId: id });
    return true;
  },
  removeTab: (id) =>
    set(({ tabs, activeTabId }) => {
      const remaining = tabs.filter((tab) => tab.id !== id);
      return { tabs: remaining, activeTabId: activeTabId === id ? (remaining.at(-1)?.id ?? null) : activeTabId };
    }),
  setActiveTab: (activeTabId) => set({ activeTabId }),
  updateTab: (id, updates) =>
    set(({ tabs }) => ({
      tabs: tabs.map((tab) => (tab.id === id && tab.kind === "session" ? { ...tab, ...updates } : tab)),
    })),
});
