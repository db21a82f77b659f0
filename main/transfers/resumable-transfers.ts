import path from "node:path";
import type { DiscardResumableResult, TransferItem } from "../../bridge/records/transfers.ts";
import { sessionAccess } from "../ipc/access.ts";
import { removeManagedStagingFile } from "../sftp/local-staging.ts";
import { removeRemoteStagingFile } from "../sftp/remote-cleanup.ts";
import { connectionIdFor } from "../sftp/repairs.ts";
import { isManagedRemoteStagingPath, resolveDiscardableStagingPath } from "../sftp/staging.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog } from "../utils/logs.ts";
import { waitAtMost } from "../utils/time-limit.ts";
import { type StoredTransfer, transferStore } from "./transfer-store.ts";

/** After this time, a drive that does not answer removes the file in the background. */
const LOCAL_REMOVAL_TIMEOUT_MS = 3000;

interface Request {
  sessionId: string;
  /** The page that asks. */
  windowId: number;
  isActive(transferId: string): boolean;
}

type Staged = Omit<StoredTransfer, "status" | "lastUpdatedAt">;

export function loadResumableTransfers(): void {
  const pruned = transferStore.load(path.join(getStoreDir(), "transfer-state.json"));
  for (const record of pruned) void removeStagingFile(record);
}

/**
 * Deletes a transfer's staging file, if its path is one that we create. Returns false if there was no local file, or if
 * the file could not be deleted.
 */
async function removeStagingFile(record: Staged): Promise<boolean> {
  const { direction, stagingPath = "" } = record;
  if (direction === "upload") {
    return isManagedRemoteStagingPath(stagingPath, record.remotePath) && removeRemoteStagingFile(record, stagingPath);
  }
  const localStagingPath = resolveDiscardableStagingPath(record.localPath, record.destinationPath);
  if (localStagingPath === null) return false;
  return (await waitAtMost(LOCAL_REMOVAL_TIMEOUT_MS, removeManagedStagingFile(localStagingPath))) ?? false;
}

/** Removes a record together with its staging file, since neither is of any use without the other. */
export function discardRecord(record: Staged): Promise<boolean> {
  transferStore.remove(record.id);
  return removeStagingFile(record);
}

/** Returns the row that the transfer list shows for a transfer that is not running. */
export function itemOfRecord(record: StoredTransfer): TransferItem {
  const { id, sessionId, remotePath, direction, singleStreamOffset } = record;
  const localPath = record.destinationPath ?? record.localPath;
  return {
    id,
    sessionId,
    localPath,
    remotePath,
    direction,
    filename: direction === "upload" ? path.basename(localPath) : path.posix.basename(remotePath),
    size: record.remoteSize,
    transferred: singleStreamOffset,
    resumeOffset: singleStreamOffset,
    status: "failed",
    speed: 0,
    canResume: true,
    entryType: "file",
    packed: false,
    // If that is not known, the user is asked about whatever is there.
    seenTarget: record.seenTarget ?? null,
  };
}

/** A transfer belongs to the session that began it. While that is open in a window, no other window may touch it. */
export function isOpenElsewhere(record: Pick<StoredTransfer, "sessionId"> | undefined, windowId: number): boolean {
  const owner = record && sessionAccess.ownerOf(record.sessionId);
  return owner !== undefined && owner !== windowId;
}

/** Returns the transfers that this session could resume, with those that its window shows already. */
export function getResumableTransfers(request: Request): TransferItem[] {
  const { sessionId } = request;
  return claimableTransfers(request).map((record) => ({ ...itemOfRecord(record), sessionId }));
}

/**
 * With `allClaimable`, all interrupted transfers that this session could resume are discarded too, even if the page has
 * not listed them yet.
 */
export async function discardResumableTransfers(
  request: Request,
  transferIds: string[],
  allClaimable: boolean,
): Promise<DiscardResumableResult> {
  const { sessionId, windowId, isActive } = request;
  const targets = new Set(transferIds.filter((id) => !isOpenElsewhere(transferStore.get(id), windowId)));
  if (allClaimable) {
    const own = idleTransfers(request).filter((record) => record.sessionId === sessionId);
    for (const { id, status } of [...own, ...claimableTransfers(request)]) {
      if (status === "interrupted") targets.add(id);
    }
  }
  const result = { discarded: 0, partFilesRemoved: 0, skippedActive: 0 };
  for (const id of targets) {
    if (isActive(id)) {
      result.skippedActive += 1;
      continue;
    }
    const record = transferStore.get(id);
    // Not awaited, because the server may respond slowly or not at all.
    if (record?.direction === "upload") void discardRecord(record);
    else if (record && (await discardRecord(record))) result.partFilesRemoved += 1;
    result.discarded += 1;
  }
  const counts = `requested=${transferIds.length} targets=${targets.size} ${JSON.stringify(result)}`;
  debugLog("sftp", `discard resumable session=${sessionId} allClaimable=${allClaimable} ${counts}`);
  return result;
}

const idleTransfers = ({ windowId, isActive }: Request) =>
  transferStore.records().filter((record) => !isActive(record.id) && !isOpenElsewhere(record, windowId));

const claimableTransfers = (request: Request): StoredTransfer[] =>
  pickResumableTransfers(idleTransfers(request), request.sessionId, connectionIdFor(request.sessionId));

export const mayClaim = (record: StoredTransfer, connectionId: string | undefined): boolean =>
  !record.connectionId || !connectionId || record.connectionId === connectionId;

/** Picks one record for each pair of source and destination, preferably one of this session. */
function pickResumableTransfers(
  records: StoredTransfer[],
  sessionId: string,
  connectionId: string | undefined,
): StoredTransfer[] {
  const own = records.filter((record) => record.sessionId === sessionId);
  const picked = new Map<string, StoredTransfer>();
  for (const record of [...own, ...records.filter((other) => mayClaim(other, connectionId))]) {
    const { direction, remotePath, localPath, destinationPath = localPath } = record;
    const claimKey = [direction, remotePath, destinationPath].join("\0");
    if (!picked.has(claimKey)) picked.set(claimKey, record);
  }
  return [...picked.values()];
}
