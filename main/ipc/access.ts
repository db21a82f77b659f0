import { identifier, parse } from "../../bridge/records/rules.ts";
import { rootTransferId } from "../../bridge/transfer-ids.ts";
import type { IpcEvent } from "./frame.ts";
import { onPageGone } from "./pages.ts";

/**
 * Records which page owns which session. A session keeps its owner after a disconnect, so that the page can reconnect.
 */
export class SessionAccessRegistry {
  readonly #owners = new Map<string, number>();

  /** Makes the page the session's owner, even if another page owned it before. */
  transfer(sessionId: string, pageId: number): void {
    this.#owners.set(sessionId, pageId);
  }

  assertOwner(sessionId: string, pageId: number): void {
    if (!this.isOwner(sessionId, pageId)) throw new Error("Session is not owned by this window");
  }

  isOwner(sessionId: string, pageId: number): boolean {
    return this.#owners.get(sessionId) === pageId;
  }

  ownerOf(sessionId: string): number | undefined {
    return this.#owners.get(sessionId);
  }

  /** The page of each session. */
  get owners(): ReadonlyMap<string, number> {
    return this.#owners;
  }

  ownedBy(pageId: number): string[] {
    return [...this.#owners].filter(([, owner]) => owner === pageId).map(([sessionId]) => sessionId);
  }

  revokeSession(sessionId: string): void {
    this.#owners.delete(sessionId);
  }

  revokeWindow(pageId: number): void {
    removeWhere(this.#owners, (owner) => owner === pageId);
  }
}

interface OwnedRequest {
  sessionId: string;
  pageId: number;
}

/** Records which page owns which transfer, and the session that the transfer belongs to. */
export class TransferAccessRegistry {
  readonly #owners = new Map<string, OwnedRequest>();

  claim(transferId: string, sessionId: string, pageId: number): void {
    const owner = this.#owners.get(transferId);
    if (owner && owner.pageId !== pageId) throw new Error("Transfer is owned by another window");
    this.#owners.set(transferId, { sessionId, pageId });
  }

  assertOwner(transferId: string, pageId: number): void {
    if (this.ownerOf(transferId) !== pageId) throw new Error("Transfer is not owned by this window");
  }

  /**
   * Returns the id of the whole transfer. A file in a directory transfer has that transfer's id followed by ":" and a
   * number, and only the whole transfer has an owner.
   */
  resolveOwned(transferId: string, pageId: number): string {
    const rootId = this.#owners.has(transferId) ? transferId : rootTransferId(transferId);
    this.assertOwner(rootId, pageId);
    return rootId;
  }

  ownerOf(transferId: string): number | undefined {
    return this.#owners.get(transferId)?.pageId;
  }

  sessionOf(transferId: string): string | undefined {
    return this.#owners.get(transferId)?.sessionId;
  }

  /** Makes a page the owner of all transfers of the session, and returns their ids. */
  transferSession(sessionId: string, pageId: number): string[] {
    const transferIds = this.activeForSession(sessionId);
    for (const transferId of transferIds) this.#owners.set(transferId, { sessionId, pageId });
    return transferIds;
  }

  activeForSession(sessionId: string): string[] {
    return [...this.#owners].filter(([, owner]) => owner.sessionId === sessionId).map(([transferId]) => transferId);
  }

  revokeTransfer(transferId: string): void {
    this.#owners.delete(transferId);
  }

  revokeWindow(pageId: number): void {
    removeWhere(this.#owners, (owner) => owner.pageId === pageId);
  }
}

/** Records which page started which running directory listing, or search. */
export class SftpListStreamRegistry {
  readonly #requests = new Map<string, OwnedRequest>();

  register(requestId: string, sessionId: string, pageId: number): void {
    if (this.#requests.has(requestId)) throw new Error("SFTP list request id is already active");
    this.#requests.set(requestId, { sessionId, pageId });
  }

  /** Removes the request if it belongs to that session and page, and returns whether it did. */
  take(requestId: string, sessionId: string, pageId: number): boolean {
    const request = this.#requests.get(requestId);
    if (request?.sessionId !== sessionId || request.pageId !== pageId) return false;
    return this.#requests.delete(requestId);
  }

  takeForSessionOwner(sessionId: string, pageId: number): string[] {
    const taken = removeWhere(this.#requests, (it) => it.sessionId === sessionId && it.pageId === pageId);
    return taken.map(([requestId]) => requestId);
  }

  takeForWindow(pageId: number): { requestId: string; sessionId: string }[] {
    const taken = removeWhere(this.#requests, (request) => request.pageId === pageId);
    return taken.map(([requestId, { sessionId }]) => ({ requestId, sessionId }));
  }
}

interface RateBucket {
  startedAt: number;
  count: number;
}

/** Limits expensive requests per fixed time window. Rejected requests count too. The system's clock may be set back. */
export class IpcRateLimiter {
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

onPageGone((pageId) => {
  sessionAccess.revokeWindow(pageId);
  transferAccess.revokeWindow(pageId);
  ipcRateLimiter.clearPrefix(`${pageId}:`);
});

/**
 * Returns the session id if the page owns that session, and fails otherwise. Needed only for ids that the catalogue
 * does not declare as `ownedSession`.
 */
export function requireSessionAccess(event: IpcEvent, value: unknown): string {
  const sessionId = parse(identifier, value);
  sessionAccess.assertOwner(sessionId, event.pageId);
  return sessionId;
}

/** Returns the id of the whole transfer, even if the given id is that of one of its files. */
export function requireTransferAccess(event: IpcEvent, value: unknown): string {
  return transferAccess.resolveOwned(parse(identifier, value), event.pageId);
}

export function claimTransferAccess(event: IpcEvent, value: unknown, sessionId: string): string {
  const transferId = parse(identifier, value);
  transferAccess.claim(transferId, sessionId, event.pageId);
  return transferId;
}
