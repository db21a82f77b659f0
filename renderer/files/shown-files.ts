import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { getActiveSessionId, getCurrentPath, getSelectedPaths, useCurrentPath } from "../remote-fs/active-session.ts";
import { NONE } from "../state/remote-files.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { currentLanguage, t, useText } from "../texts/index.ts";
import { usePanelStore } from "./panel-store.ts";
import { useSearchStore } from "./search.ts";
import { createSorter, entryOrder } from "./sort-entries.ts";

type Entries = readonly RemoteFileEntry[];

let sorter: { key: string; sort(entries: Entries): Entries } | undefined;

function sortFileEntries(entries: Entries): Entries {
  const { sortField, sortDirection } = usePanelStore.getState();
  const key = [sortField, sortDirection, currentLanguage()].join();
  if (sorter?.key !== key) sorter = { key, sort: createSorter(entryOrder(sortField, sortDirection, t)) };
  return sorter.sort(entries);
}

/** What the list shows, in its order: the results of a search, else the current directory. */
export function getSortedFiles(): Entries {
  const sessionId = getActiveSessionId();
  if (!sessionId) return NONE;
  const { searchResults } = useSearchStore.getState();
  return sortFileEntries(searchResults ?? useSftpStore.getState().getFiles(sessionId, getCurrentPath(sessionId)));
}

export function useSortedFiles(sessionId: string): Entries {
  const path = useCurrentPath(sessionId);
  const files = useSftpStore((state) => state.getFiles(sessionId, path));
  const searchResults = useSearchStore((state) => state.searchResults);
  // The order depends on the column and the language, so this draws again when one of them changes.
  usePanelStore(({ sortField, sortDirection }) => sortField + sortDirection);
  useText();
  return sortFileEntries(searchResults ?? files);
}

export const indexOfPath = (files: Entries, path: string | null | undefined): number =>
  files.findIndex((entry) => entry.path === path);

/** What is selected without being seen could be deleted without being seen. */
function onlyShown(paths: readonly string[]): readonly string[] {
  if (paths.length === 0) return paths;
  const shown = new Set(getSortedFiles().map(({ path }) => path));
  return paths.filter((path) => shown.has(path));
}

/** The selection, without entries that a reload no longer lists. */
export const getSelection = (): readonly string[] => onlyShown(getSelectedPaths(getActiveSessionId() ?? ""));

/** The selected entry, when exactly one is selected. */
export function getSingleSelectedEntry(): RemoteFileEntry | undefined {
  const [path, ...others] = getSelection();
  return others.length === 0 ? getSortedFiles().find((entry) => entry.path === path) : undefined;
}
