import { kindOf } from "../../bridge/error-kinds.ts";
import { isSessionUnavailableError } from "../ssh/lost-session.ts";
import { sshManager } from "../ssh/manager.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { waitAtMost } from "../utils/time-limit.ts";

/** A cancelled job does not keep its row and its slot for a server that is slow to answer. */
const REMOVAL_WAIT_MS = 3000;
/** How long work gets to clean up on the server before its link is closed. */
export const CLEANUP_TIMEOUT_MS = 1500;

/** The server that something was left on. */
export interface RemoteOwner {
  sessionId: string;
  connectionId?: string | undefined;
}
export type Removal = (sessionId: string) => Promise<unknown>;

/** What could not be removed because the link was down, by saved connection. */
const postponed = new Map<string, Removal[]>();

export const connectionIdFor = (sessionId: string): string | undefined => sshManager.getConnectionConfig(sessionId)?.id;

/** Removes a temporary file from a server, now or when its connection is up again. False when the server refuses. */
export async function cleanUpOnServer(owner: RemoteOwner, remove: Removal): Promise<boolean> {
  return (await waitAtMost(REMOVAL_WAIT_MS, removeOrPostpone(owner, remove))) ?? true;
}

/** The same, however long the server takes. Never fails. */
export async function removeOrPostpone({ sessionId, connectionId }: RemoteOwner, remove: Removal): Promise<boolean> {
  try {
    await remove(sessionId);
  } catch (error) {
    if (kindOf(error) === "not-found") return true;
    debugLog("[sftp]", `failed to remove a temporary file sessionId=${sessionId}: ${messageOf(error)}`);
    if (!isSessionUnavailableError(error) && kindOf(error) !== "timeout") return false;
    if (!connectionId) return true;
    const other = sshManager
      .getSessionIds()
      .find((id) => id !== sessionId && connectionIdFor(id) === connectionId && sshManager.isConnected(id));
    if (other && isSessionUnavailableError(error)) return removeOrPostpone({ sessionId: other, connectionId }, remove);
    postponed.set(connectionId, [...(postponed.get(connectionId) ?? []), remove]);
  }
  return true;
}

export const removeRemoteStagingFile = (owner: RemoteOwner, stagingPath: string): Promise<boolean> =>
  cleanUpOnServer(owner, (sessionId) => sshManager.sftpUnlink(sessionId, stagingPath));

function runPostponedCleanups(sessionId: string): void {
  const connectionId = connectionIdFor(sessionId);
  if (!connectionId) return;
  const removals = postponed.get(connectionId) ?? [];
  postponed.delete(connectionId);
  for (const remove of removals) void removeOrPostpone({ sessionId, connectionId }, remove);
}

sshManager.on("connected", runPostponedCleanups);
