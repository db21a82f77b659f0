import path from "node:path";
import type { TransferItem } from "../../bridge/records/transfers.ts";
import { onSessionHandedOff } from "../ipc/hand-off.ts";
import { isOnSameServer } from "../sftp/repairs.ts";
import { pathKey } from "./folders/path-case.ts";
import { unfinishedTransfers } from "./transfer-manager.ts";

/** Between the claim and the start of the transfer, the user may be asked whether to replace an existing target. */
const CLAIM_DURATION_MS = 60_000;

export interface Target extends Pick<TransferItem, "direction" | "sessionId" | "localPath" | "remotePath"> {
  connectionId?: string | undefined;
}

interface Claim {
  windowId: number;
  target: Target;
}
const claims = new Set<Claim>();

// The page that gets the session's tab goes on with what the other one has claimed the targets for.
onSessionHandedOff((sessionId, windowId) => {
  for (const claim of claims) if (claim.target.sessionId === sessionId) claim.windowId = windowId;
});

/**
 * Returns false if an unfinished transfer of any window writes to the target, to something inside it, or to a folder
 * that contains it. Otherwise the target is reserved for the page for a while, so that only one of two windows can
 * claim it at the same time. A page keeps track of its own claims.
 */
export function claimTarget(windowId: number, target: Target): boolean {
  const others = [...claims].filter((claim) => claim.windowId !== windowId).map((claim) => claim.target);
  if ([...unfinishedTransfers(), ...others].some((other) => overlap(other, target))) return false;
  const claim = { windowId, target };
  claims.add(claim);
  setTimeout(() => claims.delete(claim), CLAIM_DURATION_MS).unref();
  return true;
}

function overlap(one: Target, other: Target): boolean {
  if (one.direction !== other.direction) return false;
  if (one.direction === "upload" && !isOnSameServer(one, other.sessionId)) return false;
  const [first, second] = [one, other].map(keyOf) as [string, string];
  return `${first}/`.startsWith(`${second}/`) || `${second}/`.startsWith(`${first}/`);
}

/** A cache, because thousands of files may be claimed while thousands of transfers are queued. */
const keys = new WeakMap<Target, string>();

function keyOf(target: Target): string {
  const { direction, localPath, remotePath } = target;
  const key =
    keys.get(target) ??
    (direction === "upload"
      ? path.posix.resolve("/", remotePath)
      : pathKey(path.resolve(localPath)).replaceAll(path.sep, "/"));
  keys.set(target, key);
  return key;
}
