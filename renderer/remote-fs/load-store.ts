import { create } from "zustand";
import { withoutKeys } from "../state/map-updates.ts";
import { isKeyOfSession } from "../state/remote-files.ts";
import { onLinkLost, onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";

export interface LoadFailure {
  message: string;
  /** The server has no such directory. */
  isMissing: boolean;
}

/** How the directory loads of all sessions stand, by `listingKey`. */
export const useLoadStore = create<{
  loadingDirectories: ReadonlySet<string>;
  directoryLoadErrors: ReadonlyMap<string, LoadFailure>;
}>(() => ({ loadingDirectories: new Set(), directoryLoadErrors: new Map() }));

const epochs = new Map<string, object>();

/**
 * The function returned tells whether the session has lost its link or its tab since then. An answer that arrives after
 * that must be ignored.
 */
export function watchEpoch(sessionId: string): () => boolean {
  const epoch = epochs.get(sessionId) ?? {};
  epochs.set(sessionId, epoch);
  return () => epochs.get(sessionId) !== epoch;
}

function dropFailures(isDropped: (key: string) => boolean): void {
  const { directoryLoadErrors: before } = useLoadStore.getState();
  const directoryLoadErrors = withoutKeys(before, isDropped);
  if (directoryLoadErrors !== before) useLoadStore.setState({ directoryLoadErrors });
}

function endEpoch(sessionId: string): void {
  epochs.delete(sessionId);
  dropFailures((key) => isKeyOfSession(sessionId, key));
}

onLinkLost(endEpoch);
onSessionReleased(endEpoch);

// A directory that was listed after all, by whichever request, has no failure any more.
useSftpStore.subscribe(({ fileCache, incompleteListings }, before) => {
  if (fileCache !== before.fileCache) dropFailures((key) => fileCache.has(key) && !incompleteListings.has(key));
});
