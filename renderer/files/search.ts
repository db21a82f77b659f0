import { create } from "zustand";
import type { RemoteFileEntry, SearchAnswer } from "../../bridge/records/transfers.ts";
import { getActiveSessionId, getCurrentPath } from "../remote-fs/active-session.ts";
import { notifyLoadFailure } from "../remote-fs/load-directory.ts";
import { generateId } from "../state/generate-id.ts";
import { logFailure } from "../state/page-log.ts";
import { useSftpStore } from "../state/sftp-store.ts";

type SearchLimits = Omit<SearchAnswer, "entries">;
type Results = readonly RemoteFileEntry[];

interface SearchState {
  searchQuery: string;
  /** While there are any, the list shows them in place of the directory. */
  searchResults: Results | null;
  /** Why the search may have missed something. */
  searchLimits: SearchLimits;
  searchLoading: boolean;
}

export const useSearchStore = create<SearchState>(() => ({
  searchQuery: "",
  searchResults: null,
  searchLimits: {},
  searchLoading: false,
}));

/** The request that the core works on; only its answer counts. */
let activeRequest: { sessionId: string; requestId: string } | undefined;
/** The session whose entries the results are. */
let resultsSessionId: string | undefined;

/** Searches below the current directory for the field's text; a blank field shows the directory again. */
export async function handleSearch(): Promise<void> {
  const sessionId = getActiveSessionId();
  const query = useSearchStore.getState().searchQuery.trim();
  if (!sessionId || !query) return stopSearch();
  cancelRequest();
  const request = { sessionId, requestId: generateId() };
  const path = getCurrentPath(sessionId);
  activeRequest = request;
  useSearchStore.setState({ searchLoading: true });
  const { entries, ...limits }: SearchAnswer = await window.zyravik.sftp
    .search(sessionId, path, query, request.requestId)
    .catch((error) => {
      if (activeRequest === request) {
        logFailure("sftp", "search failed:", error);
        notifyLoadFailure(path);
      }
      return { entries: [] };
    });
  if (activeRequest !== request) return;
  activeRequest = undefined;
  showResults(sessionId, entries, limits);
}

/** Shows the directory again, and leaves the text in the field. */
export function stopSearch(): void {
  cancelRequest();
  showResults(undefined, null);
}

export function clearSearch(): void {
  stopSearch();
  useSearchStore.setState({ searchQuery: "" });
}

/** Shows a change among the results, when there are any. */
export function patchSearchResults(change: (results: Results) => Results): void {
  useSearchStore.setState(({ searchResults }) => ({ searchResults: searchResults && change(searchResults) }));
}

function cancelRequest(): void {
  if (activeRequest) window.zyravik.sftp.cancelSearch(activeRequest.sessionId, activeRequest.requestId);
  activeRequest = undefined;
}

function showResults(sessionId: string | undefined, searchResults: Results | null, searchLimits: SearchLimits = {}) {
  // What stayed selected could be deleted without being seen.
  const affectedSessionId = sessionId ?? resultsSessionId;
  if (affectedSessionId) useSftpStore.getState().setSelectedFiles(affectedSessionId, []);
  resultsSessionId = sessionId;
  useSearchStore.setState({ searchResults, searchLimits, searchLoading: false });
}
