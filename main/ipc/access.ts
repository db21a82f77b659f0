import { identifier, parse } from "../../bridge/records/rules.ts";
import { rootTransferId } from "../../bridge/transfer-ids.ts";
import type { IpcEvent } from "./frame.ts";
import { onPageGone } from "./pages.ts";

/**
 * Records which page owns which session. A session keeps its owner after a disconnect, so that the page can reconnect.
 */
class SessionAccessRegistry {
  readonly #owners = new Map<string, number>();

  /** Makes the page the session's owner, even if another page owned it before. */
  transfer(sessionId: string, windowId: number): void {
    this.#owners.set(sessionId, windowId);
  }

  assertOwner(sessionId: string, windowId: number): void {
    if (!this.isOwner(sessionId, windowId)) throw new Error("Session is not owned by this window");
  }

  isOwner(sessionId: string, windowId: number): boolean {
    return this.#owners.get(sessionId) === windowId;
  }

  ownerOf(sessionId: string): number | undefined {
    return this.#owners.get(sessionId);
  }

  /** The page of each session. */
  get owners(): ReadonlyMap<string, number> {
    return this.#owners;
  }

  ownedBy(windowId: number): string[] {
    return [...this.#owners].filter(([, owner]) => owner === windowId).map(([sessionId]) => sessionId);
  }

  revokeSession(sessionId: string): void {
    this.#owners.delete(sessionId);
  }

  revokeWindow(windowId: number): void {
    removeWhere(this.#owners, (owner) => owner === windowId);
  }
}

interface OwnedRequest {
  sessionId: string;
  windowId: number;
}

/** Records which page owns which transfer, and the session that the transfer belongs to. */
class TransferAccessRegistry {
  readonly #owners = new Map<string, OwnedRequest>();

  claim(transferId: string, sessionId: string, windowId: number): void {
    const owner = this.#owners.get(transferId);
    if (owner && owner.windowId !== windowId) throw new Error("Transfer is owned by another window");
    this.#owners.set(transferId, { sessionId, windowId });
  }

  assertOwner(transferId: string, windowId: number): void {
    if (this.ownerOf(transferId) !== windowId) throw new Error("Transfer is not owned by this window");
  }

  /**
   * Returns the id of the whole transfer. A file in a directory transfer has that transfer's id followed by ":" and a
   * number, and only the whole transfer has an owner.
   */
  resolveOwned(transferId: string, windowId: number): string {
    const rootId = this.#owners.has(transferId) ? transferId : rootTransferId(transferId);
    this.assertOwner(rootId, windowId);
    return rootId;
  }

  ownerOf(transferId: string): number | undefined {
    return this.#owners.get(transferId)?.windowId;
  }

  sessionOf(transferId: string): string | undefined {
    return this.#owners.get(transferId)?.sessionId;
  }

  /** Makes a page the owner of all transfers of the session, and returns their ids. */
  transferSession(sessionId: string, windowId: number): string[] {
    const transferIds = this.activeForSession(sessionId);
    for (const transferId of transferIds) this.#owners.set(transferId, { sessionId, windowId });
    return transferIds;
  }

  activeForSession(sessionId: string): string[] {
    return [...this.#owners].filter(([, owner]) => owner.sessionId === sessionId).map(([transferId]) => transferId);
  }

  revokeTransfer(transferId: string): void {
    this.#owners.delete(transferId);
  }

  revokeWindow(windowId: number): void {
    removeWhere(this.#owners, (owner) => owner.windowId === windowId);
  }
}

/** Records which page started which running directory listing, or search. */
export class SftpListStreamRegistry {
  readonly #requests = new Map<string, OwnedRequest>();

  register(requestId: string, sessionId: string, windowId: number): void {
    if (this.#requests.has(requestId)) throw new Error("SFTP list request id is already active");
    this.#requests.set(requestId, { sessionId, windowId });
  }

  /** Removes the request if it belongs to that session and page, and returns whether it did. */
  take(requestId: string, sessionId: string, windowId: number): boolean {
    const request = this.#requests.get(requestId);
    if (request?.sessionId !== sessionId || request.windowId !== windowId) return false;
    return this.#requests.delete(requestId);
  }

  takeForSessionOwner(sessionId: string, windowId: number): string[] {
    const taken = removeWhere(this.#requests, (it) => it.sessionId === sessionId && it.windowId === windowId);
    return taken.map(([requestId]) => requestId);
  }

  takeForWindow(windowId: number): { requestId: string; sessionId: string }[] {
    const taken = removeWhere(this.#requests, (request) => request.windowId === windowId);
    return taken.map(([requestId, { sessionId }]) => ({ requestId, sessionId }));
  }
}

interface RateBucket {
  startedAt: number;
  count: number;
}

/** Limits expensive requests per fixed time window. Rejected requests count too. The system's clock may be set back. */
class IpcRateLimiter {
  readonly #buckets = new Map<string, RateBucket>();

  check(key: string, limit: number, windowMs: number, now = performance.now()): void {
    const bucket = this.#buckets.get(key);
    if (!bucket || now - bucket.startedAt >= windowMs) {
      this.#buckets.set(key, { startedAt: now, count: 1 });
      return;
    }
    bucket.count += 1;
    if (bucket.count > limit) throw new Error("Too many IPC requests");
  }

  /** Does not count a request that the user has cancelled. */
  takeBack(key: string): void {
    const bucket = this.#buckets.get(key);
    if (bucket) bucket.count -= 1;
  }

  clearPrefix(prefix: string): void {
    for (const key of this.#buckets.keys()) if (key.startsWith(prefix)) this.#buckets.delete(key);
  }
}

function removeWhere<Value>(map: Map<string, Value>, matches: (value: Value) => boolean): [string, Value][] {
  const removed = [...map].filter(([, value]) => matches(value));
  for (const [key] of removed) map.delete(key);
  return removed;
}

export const sessionAccess = new SessionAccessRegistry();
export const transferAccess = new TransferAccessRegistry();
export const sftpListStreamAccess = new SftpListStreamRegistry();
export const sftpSearchAccess = new SftpListStreamRegistry();
export const ipcRateLimiter = new IpcRateLimiter();

onPageGone((windowId) => {
  sessionAccess.revokeWindow(windowId);
  transferAccess.revokeWindow(windowId);
  ipcRateLimiter.clearPrefix(`${windowId}:`);
});

/**
 * Returns the session id if the page owns that session, and fails otherwise. Needed only for ids that the catalogue
 * does not declare as `ownedSession`.
 */
export function requireSessionAccess(event: IpcEvent, value: unknown): string {
  const sessionId = parse(identifier, value);
  sessionAccess.assertOwner(sessionId, event.windowId);
  return sessionId;
}

/** Returns the id of the whole transfer, even if the given id is that of one of its files. */
export function requireTransferAccess(event: IpcEvent, value: unknown): string {
  return transferAccess.resolveOwned(parse(identifier, value), event.windowId);
}

export function claimTransferAccess(event: IpcEvent, value: unknown, sessionId: string): string {
  const transferId = parse(identifier, value);
  transferAccess.claim(transferId, sessionId, event.windowId);
  return transferId;
}
