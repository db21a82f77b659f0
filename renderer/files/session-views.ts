import { getActiveSessionId, getCurrentPath, isConnected } from "../remote-fs/active-session.ts";
import { hasCompleteListing } from "../remote-fs/listings.ts";
import { abortLoads, ensureTreeEntry, type LoadOutcome, loadDirectory } from "../remote-fs/load-directory.ts";
import { useLoadStore } from "../remote-fs/load-store.ts";
import { revealInTree, selectDir } from "../remote-fs/navigation.ts";
import { getTree, hasTree } from "../remote-fs/tree-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { listingKey } from "../state/remote-files.ts";
import { onLinkLost, onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { closeContextMenu } from "./menu/menu-store.ts";
import { usePanelStore } from "./panel-store.ts";
import { clearSearch } from "./search.ts";

interface SessionView {
  /** Its tab has come with a directory and a tree from another window or page. */
  isRestored: boolean;
  hasBeenShown: boolean;
  followedSyncPath?: string;
}

/** What the panel has done so far for each connected session. It starts anew when the link is lost. */
const views = new Map<string, SessionView>();
onLinkLost((sessionId) => views.delete(sessionId));
onSessionReleased((sessionId) => views.delete(sessionId));

/** Loads what the panel shows, or soon will, for as long as there is a panel. */
export function followSessionViews(): () => void {
  let shown: { sessionId?: string; path?: string; isConnected?: boolean } = {};
  const update = () => {
    // After a reload the sessions are back before the settings, which name the starting directory.
    if (!useWorkbenchStore.getState().settingsReady) return;
    const before = shown;
    const sessionId = getActiveSessionId();
    shown = sessionId ? { sessionId, path: getCurrentPath(sessionId), isConnected: isConnected(sessionId) } : {};
    const isActivated = shown.sessionId !== before.sessionId || shown.isConnected !== before.isConnected;
    if (isActivated) closeContextMenu();
    if (isActivated || shown.path !== before.path) leaveDirectory();
    for (const tab of useConnectionStore.getState().tabs) {
      if (tab.kind === "session" && isConnected(tab.sessionId) && !views.has(tab.sessionId)) void warmUp(tab.sessionId);
    }
    if (!sessionId || !isConnected(sessionId)) return;
    followTerminal(sessionId);
    if (isActivated) void activate(sessionId);
  };
  const subscriptions = [
    useConnectionStore.subscribe(update),
    useWorkbenchStore.subscribe(({ settingsReady }, before) => settingsReady !== before.settingsReady && update()),
    useSftpStore.subscribe(({ currentPaths, syncPaths }, before) => {
      if (currentPaths !== before.currentPaths || syncPaths !== before.syncPaths) update();
    }),
  ];
  update();
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
    abortLoads();
    clearSearch();
    usePanelStore.setState(usePanelStore.getInitialState());
  };
}

function leaveDirectory(): void {
  usePanelStore.setState({ inlineRename: null, gridTooltip: null });
  clearSearch();
}

const loadUnlessCached = async (sessionId: string, path: string, isForeground: boolean): Promise<LoadOutcome> =>
  hasCompleteListing(sessionId, path) ? "loaded" : loadDirectory(sessionId, path, isForeground);

/** Lists what a session starts with, so that it is there when the user comes to its tab. */
async function warmUp(sessionId: string): Promise<void> {
  const path = getCurrentPath(sessionId);
  const isStart = isStartingDirectory(sessionId);
  // A tab from another window is in its directory already; entering that again would clear the selection.
  const isRestored = hasTree(sessionId) && useSftpStore.getState().syncPaths.get(sessionId) === path;
  views.set(sessionId, { isRestored, hasBeenShown: false, followedSyncPath: isRestored ? path : undefined });
  const [outcome] = await Promise.all([path, "/"].map((directory) => loadUnlessCached(sessionId, directory, false)));
  if (isStart && outcome === "missing") fallBackToRoot(sessionId, path);
}

async function activate(sessionId: string): Promise<void> {
  const view = views.get(sessionId);
  const path = getCurrentPath(sessionId);
  if (!view) return;
  if (view.hasBeenShown) {
    // The directory was loaded before. It is loaded again only if that was aborted, not if it failed.
    const hasFailed = useLoadStore.getState().directoryLoadErrors.has(listingKey(sessionId, path));
    if (!hasFailed) await loadUnlessCached(sessionId, path, true);
    return;
  }
  view.hasBeenShown = true;
  const isStart = isStartingDirectory(sessionId);
  useSftpStore.getState().setCurrentPath(sessionId, path);
  const [outcome] = await Promise.all([
    loadUnlessCached(sessionId, path, true),
    // A tab from another window brings open nodes without their entries.
    ...Array.from(getTree(sessionId).expandedDirs, (node) => ensureTreeEntry(sessionId, node)),
  ]);
  if (isStart && outcome !== "loaded" && outcome !== "aborted") fallBackToRoot(sessionId, path);
  // The tree has gone with the link, but not the directory that the session is in.
  else if (outcome === "loaded" && !view.isRestored) await revealInTree(sessionId, path);
}

/** Whether the session has entered no directory yet. One that it was in before its link was lost is kept. */
const isStartingDirectory = (sessionId: string): boolean => !useSftpStore.getState().currentPaths.has(sessionId);

/** Shows the root if the starting directory cannot be listed, unless the user or the terminal has moved on. */
function fallBackToRoot(sessionId: string, path: string): void {
  if (getCurrentPath(sessionId) !== path || !hasCompleteListing(sessionId, "/")) return;
  useSftpStore.getState().setCurrentPath(sessionId, "/");
}

function followTerminal(sessionId: string): void {
  const view = views.get(sessionId);
  const syncPath = useSftpStore.getState().syncPaths.get(sessionId);
  if (!view || view.followedSyncPath === syncPath) return;
  view.followedSyncPath = syncPath;
  if (syncPath === undefined) return;
  window.zyravik.debugLog(`[SFTP] received sync path: ${syncPath}`);
  void selectDir(syncPath);
}
