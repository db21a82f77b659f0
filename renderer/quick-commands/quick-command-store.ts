import { create } from "zustand";
import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";
import { useAppStore } from "../state/app-store.ts";
import { onLeaving } from "../state/before-leaving.ts";
import { errorMessage } from "../state/error-message.ts";
import { keepIfEqual } from "../state/keep-if-equal.ts";
import { t } from "../texts/index.ts";
import { createQuickCommandPersistence, type QuickCommandPersistence } from "./persistence.ts";

export interface QuickCommandLists {
  /** Of all groups. */
  commands: QuickCommand[];
  groups: QuickCommandGroup[];
}

export interface PanelItem {
  type: "cmd" | "group";
  id: string;
}

type OpenDialog =
  | { kind: "add"; groupId: string }
  | { kind: "edit"; command: QuickCommand }
  /** The session that was in front when the user chose the command. Another tab may come to the front meanwhile. */
  | { kind: "parameters"; command: QuickCommand; sessionId: string | undefined };

interface QuickCommandState extends QuickCommandLists {
  loadState: "loading" | "ready" | "error";
  /** The group whose commands are shown, or `UNGROUPED`. */
  expandedGroupId: string | null;
  inlineRename: PanelItem | null;
  inlineNewGroup: boolean;
  dialog: OpenDialog | null;
  /** Where the pointer opened the menu, and on what; on nothing it offers what the panel itself can do. */
  contextMenu: { x: number; y: number; target: PanelItem | null } | null;
}

const START: QuickCommandState = {
  loadState: "loading",
  commands: [],
  groups: [],
  expandedGroupId: null,
  inlineRename: null,
  inlineNewGroup: false,
  dialog: null,
  contextMenu: null,
};

/** What the panel of this window shows, from the time it appears until it is hidden. */
export const useQuickCommandStore = create<QuickCommandState>(() => START);

let persistence: QuickCommandPersistence | undefined;
let reload: (() => Promise<void>) | undefined;

/** Shows what another window may have changed; does nothing while the panel is hidden. */
export const refreshQuickCommands = async (): Promise<void> => reload?.();

onLeaving(() => persistence?.flush());

/** Reads the lists, and saves their changes until the function returned is called. */
export function openQuickCommands(): () => void {
  const previous = persistence;
  const current = createQuickCommandPersistence({
    save: window.zyravik.store.saveQuickCommandAll,
    onError: (error) => {
      const message = t("quickCmdExt.saveFailed", { detail: errorMessage(error) });
      useAppStore.getState().addNotification({ type: "error", message, dedupeKey: "quick-command-save-failed" });
    },
  });
  persistence = current;
  let isOpen = true;
  void load();
  reload = load;

  async function load(): Promise<void> {
    try {
      // What was changed here, or before the panel was hidden, may still be in flight to the store.
      await Promise.all([previous?.flush(), current.flush()]);
      if (current.hasUnsaved()) return;
      const { store } = window.zyravik;
      const before = useQuickCommandStore.getState();
      const [commands, storedGroups] = await Promise.all([store.getQuickCommands(), store.getQuickCommandGroups()]);
      if (!isOpen) return;
      const now = useQuickCommandStore.getState();
      // What the user has changed here while they were being read is newer.
      if (now.commands !== before.commands || now.groups !== before.groups) return load();
      current.markLoaded(commands, storedGroups);
      const groups = storedGroups.length > 0 ? storedGroups : deriveGroups(commands);
      changeLists({ commands: keepIfEqual(now.commands, commands), groups: keepIfEqual(now.groups, groups) });
      const expanded = groups.find(({ id }) => id === useQuickCommandStore.getState().expandedGroupId) ?? groups[0];
      useQuickCommandStore.setState({ loadState: "ready", expandedGroupId: expanded?.id ?? null });
    } catch (error) {
      if (!isOpen) return;
      useQuickCommandStore.setState({ loadState: "error" });
      const message = t("quickCmdExt.loadFailed", { detail: errorMessage(error) });
      useAppStore.getState().addNotification({ type: "error", message, dedupeKey: "quick-command-load-failed" });
    }
  }

  return () => {
    isOpen = false;
    if (reload === load) reload = undefined;
    void current.dispose();
    useQuickCommandStore.setState(START);
  };
}

/** Shows changed lists and has them saved. */
export function changeLists(changes: Partial<QuickCommandLists>): void {
  useQuickCommandStore.setState(changes);
  const { commands, groups } = useQuickCommandStore.getState();
  persistence?.schedule(commands, groups);
}

/** Groups for commands that name some while none are stored. */
function deriveGroups(commands: QuickCommand[]): QuickCommandGroup[] {
  const ids = new Set(commands.flatMap(({ groupId }) => groupId || []));
  return Array.from(ids, (id, index) => ({
    id,
    name: t("quickCmdExt.defaultGroup", { index: index + 1 }),
    expanded: true,
  }));
}
