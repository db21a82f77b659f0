import path from "node:path";
import type { DiscardResumableResult, TransferItem } from "../../bridge/records/transfers.ts";
import { removeManagedStagingFile } from "../sftp/local-staging.ts";
import { removeRemoteStagingFile } from "../sftp/remote-cleanup.ts";
import { connectionIdFor } from "../sftp/repairs.ts";
import { isManagedRemoteStagingPath, resolveDiscardableStagingPath } from "../sftp/staging.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog } from "../utils/logs.ts";
import { type StoredTransfer, transferStore } from "./transfer-store.ts";

/** A younger record is still shown by the window that ran its transfer. */
const STALE_AFTER_MS = 30_000;

type IsActive = (transferId: string) => boolean;
type Staged = Omit<StoredTransfer, "status" | "lastUpdatedAt">;

export function loadResumableTransfers(): void {
  const pruned = transferStore.load(path.join(getStoreDir(), "transfer-state.json"));
  for (const record of pruned) void removeStagingFile(record);
}

/** Deletes a transfer's staging file, if its name is one of ours. False when it is still there, or was not. */
async function removeStagingFile(record: Staged): Promise<boolean> {
  const { direction, stagingPath = "" } = record;
  if (direction === "upload") {
    return isManagedRemoteStagingPath(stagingPath, record.remotePath) && removeRemoteStagingFile(record, stagingPath);
  }
  const localStagingPath = resolveDiscardableStagingPath(record.localPath, record.destinationPath);
  return localStagingPath !== null && removeManagedStagingFile(localStagingPath);
}

/** A record and its staging file go together: neither is of any use alone. */
export function discardRecord(record: Staged): Promise<boolean> {
  transferStore.remove(record.id);
  return removeStagingFile(record);
}

/** The row of a transfer that is not running. */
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
  };
}

/** The downloads that this session could continue. */
export function getResumableTransfers(sessionId: string, isActive: IsActive): TransferItem[] {
  return claimableStaleDownloads(sessionId, isActive).map((record) => ({ ...itemOfRecord(record), sessionId }));
}

/** `allClaimable` adds the interrupted downloads of this server, also those that no list has shown yet. */
export async function discardResumableTransfers(
  sessionId: string,
  transferIds: string[],
  { allClaimable, isActive }: { allClaimable: boolean; isActive: IsActive },
): Promise<DiscardResumableResult> {
  const targets = new Set(transferIds);
  if (allClaimable) {
    const own = idleDownloads(isActive).filter((record) => record.sessionId === sessionId);
    for (const { id, status } of [...own, ...claimableStaleDownloads(sessionId, isActive)]) {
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
    // The answer does not wait for a server.
    if (record?.direction === "upload") void discardRecord(record);
    else if (record && (await discardRecord(record))) result.partFilesRemoved += 1;
    result.discarded += 1;
  }
  const counts = `requested=${transferIds.length} targets=${targets.size} ${JSON.stringify(result)}`;
  debugLog("sftp", `discard resumable session=${sessionId} allClaimable=${allClaimable} ${counts}`);
  return result;
}

const idleDownloads = (isActive: IsActive) =>
  transferStore.records().filter(({ id, direction }) => direction === "download" && !isActive(id));

function claimableStaleDownloads(sessionId: string, isActive: IsActive): StoredTransfer[] {
  const stale = idleDownloads(isActive).filter(({ lastUpdatedAt }) => Date.now() - lastUpdatedAt > STALE_AFTER_MS);
  return pickResumableTransfers(stale, sessionId, connectionIdFor(sessionId));
}

export const mayClaim = (record: StoredTransfer, connectionId: string | undefined): boolean =>
  !record.connectionId || !connectionId || record.connectionId === connectionId;

/** One record for each pair of source and destination; the session's own come first. */
function pickResumableTransfers(
  records: StoredTransfer[],
  sessionId: string,
  connectionId: string | undefined,
): StoredTransfer[] {
  const own = records.filter((record) => record.sessionId === sessionId);
  const picked = new Map<string, StoredTransfer>();
  for (const record of [...own, ...records.filter((other) => mayClaim(other, connectionId))]) {
    const claimKey = `${record.remotePath}\0${record.destinationPath ?? record.localPath}`;
    if (!picked.has(claimKey)) picked.set(claimKey, record);
  }
  return [...picked.values()];
}
