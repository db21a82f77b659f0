import { getCurrentPath } from "../../remote-fs/active-session.ts";
import { loadDir } from "../../remote-fs/load-directory.ts";
import { getParentPath } from "../../remote-fs/paths.ts";
import { getTree } from "../../remote-fs/tree-store.ts";
import { clearSearch, useSearchStore } from "../search.ts";

/** Reloads all that the list and the tree show. */
export function refreshViews(sessionId: string): void {
  if (useSearchStore.getState().searchResults) clearSearch();
  const currentPath = getCurrentPath(sessionId);
  const shown = new Set([currentPath, "/", ...getTree(sessionId).expandedDirs, getParentPath(currentPath)]);
  for (const path of shown) void loadDir(path);
}
