import { kindOf } from "../../bridge/error-kinds.ts";
import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { errorMessage } from "../state/error-message.ts";
import { withMember, withoutKey } from "../state/map-updates.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { isKeyOfSession, listingKey } from "../state/remote-files.ts";
import { onLinkLost, onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { t } from "../texts/index.ts";
import { getActiveSessionId, getCurrentPath, isConnected } from "./active-session.ts";
import { hasCompleteListing, storeListing } from "./listings.ts";
import { useLoadStore, watchEpoch } from "./load-store.ts";
import { readListing, readWholeListing } from "./read-listing.ts";
import { getTree } from "./tree-store.ts";

export type LoadOutcome = "loaded" | "aborted" | "missing" | "timeout" | "failed";

const RETRY_DELAYS_MS = [500, 1000];
/** The first batch shows at once; later ones ever more seldom, because drawing them slows the listing down. */
const FIRST_SHOW_INTERVAL_MS = 250;
const LAST_SHOW_INTERVAL_MS = 1000;

/** The running loads by `listingKey`. Callers that want the same directory share one. */
const pendingLoads = new Map<string, { outcome: Promise<LoadOutcome>; controller: AbortController }>();
/** The directory that the user waits for. */
let foregroundKey: string | undefined;

/** Reloads a directory of the active session, and notifies the user of a failure. */
export async function loadDir(path: string): Promise<boolean> {
  const sessionId = getActiveSessionId();
  if (!sessionId) return false;
  const outcome = await loadDirectory(sessionId, path, path === getCurrentPath(sessionId));
  if (outcome === "failed" || outcome === "missing") notifyLoadFailure(path);
  return outcome === "loaded";
}

/** Reloads a directory of any session; whether a listing was stored. It never rejects. */
export const loadDirForSession = async (sessionId: string, path: string, isForeground = false): Promise<boolean> =>
  (await loadDirectory(sessionId, path, isForeground)) === "loaded";

function shownKey(): string | undefined {
  const sessionId = getActiveSessionId();
  return sessionId && listingKey(sessionId, getCurrentPath(sessionId));
}

/** A foreground load aborts the foreground load before it, unless the panel still shows that directory. */
export function loadDirectory(sessionId: string, path: string, isForeground: boolean): Promise<LoadOutcome> {
  const key = listingKey(sessionId, path);
  if (isForeground) {
    if (foregroundKey && foregroundKey !== key && foregroundKey !== shownKey()) abortLoad(foregroundKey);
    foregroundKey = key;
  }
  const pending = pendingLoads.get(key);
  if (pending) return pending.outcome;

  useLoadStore.setState(({ loadingDirectories, directoryLoadErrors }) => ({
    loadingDirectories: withMember(loadingDirectories, key, true),
    directoryLoadErrors: withoutKey(directoryLoadErrors, key),
  }));
  const controller = new AbortController();
  const outcome = loadWithRetries(sessionId, path, controller.signal).finally(() => {
    if (!controller.signal.aborted) forgetLoad(key);
  });
  pendingLoads.set(key, { outcome, controller });
  return outcome;
}

async function loadWithRetries(sessionId: string, path: string, signal: AbortSignal): Promise<LoadOutcome> {
  for (let attempt = 0; !signal.aborted; attempt++) {
    try {
      const listing = await streamListing(sessionId, path, signal);
      if (signal.aborted || !isConnected(sessionId)) break;
      storeListing(sessionId, path, listing);
      return "loaded";
    } catch (error) {
      if (signal.aborted) break;
      const kind = kindOf(error);
      const delay = RETRY_DELAYS_MS[attempt];
      if (kind === "not-found" || kind === "timeout" || delay === undefined) return fail(sessionId, path, error);
      await new Promise((resolve) => setTimeout(resolve, delay));
    }
  }
  return "aborted";
}

function fail(sessionId: string, path: string, error: unknown): LoadOutcome {
  const kind = kindOf(error);
  const failure = { message: errorMessage(error) || "Directory read failed", isMissing: kind === "not-found" };
  useLoadStore.setState(({ directoryLoadErrors }) => ({
    directoryLoadErrors: new Map(directoryLoadErrors).set(listingKey(sessionId, path), failure),
  }));
  if (kind !== "timeout") return failure.isMissing ? "missing" : "failed";
  notifyLoadFailure(path);
  return "timeout";
}

/**
 * A first listing is shown while it grows. A reload keeps the old rows, and so the scroll position, until the new
 * listing is complete.
 */
async function streamListing(sessionId: string, path: string, signal: AbortSignal): Promise<RemoteFileEntry[]> {
  const { getFiles, setFiles } = useSftpStore.getState();
  const collected: RemoteFileEntry[] = [];
  const isReload = hasCompleteListing(sessionId, path);
  if (isReload) setFiles(sessionId, path, getFiles(sessionId, path), false);

  let showTimer: ReturnType<typeof setTimeout> | undefined;
  let shownCount = 0;
  let showIntervalMs = FIRST_SHOW_INTERVAL_MS;
  const showProgress = () => {
    showTimer = undefined;
    if (isReload || signal.aborted || collected.length === shownCount) return;
    shownCount = collected.length;
    setFiles(sessionId, path, [...collected], false);
    showTimer = setTimeout(showProgress, showIntervalMs);
    showIntervalMs = Math.min(2 * showIntervalMs, LAST_SHOW_INTERVAL_MS);
  };

  const takeEntries = (entries: RemoteFileEntry[]) => {
    for (const entry of entries) collected.push(entry);
    if (showTimer === undefined) showProgress();
  };
  try {
    await readListing(sessionId, path, takeEntries, signal);
    return collected;
  } finally {
    clearTimeout(showTimer);
  }
}

export const notifyLoadFailure = (path: string): void => notify("error", `${t("sftp.loadDirFailed")}: ${path}`);

function forgetLoad(key: string): void {
  pendingLoads.delete(key);
  if (foregroundKey === key) foregroundKey = undefined;
  useLoadStore.setState((state) => ({ loadingDirectories: withMember(state.loadingDirectories, key, false) }));
}

function abortLoad(key: string): void {
  pendingLoads.get(key)?.controller.abort();
  forgetLoad(key);
}

/** Aborts the loads of a session, or of all. */
export function abortLoads(sessionId?: string): void {
  for (const key of [...pendingLoads.keys()]) if (!sessionId || isKeyOfSession(sessionId, key)) abortLoad(key);
}

onLinkLost(abortLoads);
onSessionReleased(abortLoads);

/** Lists a directory for the tree. A failure leaves the node without children. */
export async function listForTree(sessionId: string, path: string): Promise<void> {
  const isStale = watchEpoch(sessionId);
  try {
    const listing = await readWholeListing(sessionId, path);
    if (!isStale()) storeListing(sessionId, path, listing);
  } catch (error) {
    logFailure("sftp", "cannot list", path, errorMessage(error));
  }
}

/** Lists a directory unless the tree holds it, or a load that is under way brings it. */
export async function ensureTreeEntry(sessionId: string, path: string): Promise<void> {
  const isHeld = () => getTree(sessionId).dirTreeCache.has(path);
  if (isHeld()) return;
  const pending = pendingLoads.get(listingKey(sessionId, path));
  if (pending && (await pending.outcome) !== "aborted") return;
  if (!isHeld() && isConnected(sessionId)) await listForTree(sessionId, path);
}
