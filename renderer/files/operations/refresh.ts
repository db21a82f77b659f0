import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { loadDir } from "../../remote-fs/load-directory.ts";
import { useLoadStore } from "../../remote-fs/load-store.ts";
import { getParentPath } from "../../remote-fs/paths.ts";
import { getTree, setExpanded } from "../../remote-fs/tree-store.ts";
import { listingKey } from "../../state/remote-files.ts";
import { clearSearch, useSearchStore } from "../search.ts";

/** Reloads all that the list and the tree show. */
export async function refreshViews(sessionId: string): Promise<void> {
  if (useSearchStore.getState().searchResults) clearSearch();
  const currentPath = getCurrentPath(sessionId);
  const shown = new Set([currentPath, "/", ...getTree(sessionId).expandedDirs, getParentPath(currentPath)]);
  await Promise.all(shown.values().map((path) => refresh(sessionId, path)));
}

async function refresh(sessionId: string, path: string): Promise<void> {
  await loadDir(path);
  // The user cannot close a node that has left the tree, and every further refresh would report it again.
  const failure = useLoadStore.getState().directoryLoadErrors.get(listingKey(sessionId, path));
  if (failure?.isMissing) setExpanded(sessionId, path, false);
}
