import type { StoredData } from "../../bridge/records/stored-data.ts";
import { refreshQuickCommands } from "../quick-commands/quick-command-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { logFailure } from "../state/page-log.ts";
import { onSettingsClosed } from "../state/settings-closed.ts";
import { refreshSettings } from "./start-up.ts";

const loadConnections = () => useConnectionStore.getState().loadConnections();

/** What a window does when another one has stored a change; null where it has nothing to do. */
const REFRESH: Record<StoredData, (() => Promise<void>) | null> = {
  connections: loadConnections,
  settings: refreshSettings,
  colorschemes: refreshSettings,
  quickcmds: refreshQuickCommands,
  // The core sends the new list with each change.
  commandHistory: null,
  // No view holds these; whoever needs them reads them.
  keystore: null,
  "credential-vault": null,
  // Each window keeps its own columns and rows, and adds only its own changes to what is stored.
  "page-storage": null,
};

/** Keeps what this window shows up to date with what is stored. The function returned ends that. */
export function followSharedData(): () => void {
  const refreshAll = () => {
    for (const refresh of new Set(Object.values(REFRESH))) if (refresh) void run(refresh);
  };
  const subscriptions = [
    window.zyravik.store.onChanged((name) => {
      const refresh = REFRESH[name];
      if (refresh) void run(refresh);
    }),
    onSettingsClosed(refreshAll),
  ];
  window.addEventListener("focus", refreshAll);
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    window.removeEventListener("focus", refreshAll);
  };
}

/** Those that run, and whether they have to run once more: what they have read may be old by now. */
const running = new Map<() => Promise<void>, { again: boolean }>();

async function run(refresh: () => Promise<void>): Promise<void> {
  const current = running.get(refresh);
  if (current) {
    current.again = true;
    return;
  }
  const state = { again: true };
  running.set(refresh, state);
  while (state.again) {
    state.again = false;
    await refresh().catch((error) => logFailure("refresh", error));
  }
  running.delete(refresh);
}
