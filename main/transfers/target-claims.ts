import path from "node:path";
import type { TransferItem } from "../../bridge/records/transfers.ts";
import { isOnSameServer } from "../sftp/repairs.ts";
import { localPathKey } from "./folders/local-paths.ts";
import { unfinishedTransfers } from "./transfer-manager.ts";

/** The user may be asked about a target that exists before its transfer is requested. */
const CLAIM_LASTS_MS = 60_000;

export interface Target extends Pick<TransferItem, "direction" | "sessionId" | "localPath" | "remotePath"> {
  connectionId?: string | undefined;
}

interface Claim {
  pageId: number;
  target: Target;
}
const claims = new Set<Claim>();

/**
 * Whether no unfinished transfer of any window writes to the target, inside it or around it. If so it is the page's for a
 * moment, so that of two windows that ask at once only one is told that it is free. A page knows of its own targets.
 */
export function claimTarget(pageId: number, target: Target): boolean {
  const others = [...claims].filter((claim) => claim.pageId !== pageId).map((claim) => claim.target);
  if ([...unfinishedTransfers(), ...others].some((other) => overlap(other, target))) return false;
  const claim = { pageId, target };
  claims.add(claim);
  setTimeout(() => claims.delete(claim), CLAIM_LASTS_MS).unref();
  return true;
}

function overlap(one: Target, other: Target): boolean {
  if (one.direction !== other.direction) return false;
  if (one.direction === "upload" && !isOnSameServer(one, other.sessionId)) return false;
  const [first, second] = [one, other].map(keyOf) as [string, string];
  return `${first}/`.startsWith(`${second}/`) || `${second}/`.startsWith(`${first}/`);
}

/** Thousands of files may be asked about while thousands wait. */
const keys = new WeakMap<Target, string>();

function keyOf(target: Target): string {
  const { direction, localPath, remotePath } = target;
  const key =
    keys.get(target) ??
    (direction === "upload"
      ? path.posix.resolve("/", remotePath)
      : localPathKey(path.resolve(localPath)).replaceAll(path.sep, "/"));
  keys.set(target, key);
  return key;
}
