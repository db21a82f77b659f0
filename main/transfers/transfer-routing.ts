import { setImmediate as yieldToOthers } from "node:timers/promises";
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { TransferItem } from "../../bridge/records/transfers.ts";
import { standsForFiles } from "../../bridge/transfer-ids.ts";
import { transferAccess } from "../ipc/access.ts";
import { pageCaughtUp, sendToPage } from "../ipc/pages.ts";
import { inGroups } from "./in-groups.ts";
import type { TransferListener } from "./transfer-job.ts";

const MAX_TRANSFER_HANDOFF_SNAPSHOTS = 2000;
const BATCH_INTERVAL_MS = 500;
const MAX_ITEMS_PER_MESSAGE = 500;
const KEEP_FINISHED_MS = 30_000;
const KEEP_PAUSED_MS = 24 * 60 * 60 * 1000;

const routes = new Map<string, TransferRoute>();

/** Sends a transfer's snapshots to the page that shows it, and keeps the latest ones for a page that takes over. */
export class TransferRoute implements TransferListener {
  readonly #id: string;
  sessionId: string;
  /**
   * The page that shows the transfer. It is kept when `transferAccess` forgets the owner at the end of the request,
   * because a paused transfer is still shown.
   */
  windowId: number;
  readonly snapshots = new Map<string, TransferItem>();
  readonly #batch = new Map<string, TransferItem>();
  #batchTimer: NodeJS.Timeout | undefined;
  #expiryTimer: NodeJS.Timeout | undefined;
  /**
   * The number of requests that wait for the transfer to end. After a pause in the queue there are two: the one that
   * started the transfer, and the one that resumed it.
   */
  #openRequests = 0;

  constructor(id: string, sessionId: string, windowId: number) {
    this.#id = id;
    this.sessionId = sessionId;
    this.windowId = windowId;
  }

  /** Sends the snapshot of a single file immediately. Those of a folder are collected, and sent once for each row. */
  onProgress(item: TransferItem): void {
    if (standsForFiles(item)) {
      this.snapshots.clear();
      this.#batch.clear();
    }
    this.#remember(item);
    // Not done when the route is opened: if a resume is refused, the transfer stays with its previous page.
    this.sessionId = item.sessionId;
    this.windowId = transferAccess.ownerOf(this.#id) ?? this.windowId;
    if (item.id === this.#id && item.entryType === "file") {
      sendToPage(this.windowId, IPC_CHANNELS.SFTP_TRANSFER_PROGRESS, item);
      return;
    }
    this.#batch.set(item.id, item);
    this.#batchTimer ??= setTimeout(() => this.flush(), BATCH_INTERVAL_MS);
  }

  async onBatchFiles(items: TransferItem[]): Promise<void> {
    for (const item of items) this.#remember(item);
    if (!sendToPage(this.windowId, IPC_CHANNELS.SFTP_BATCH_FILES, items)) await pageCaughtUp(this.windowId);
    await yieldToOthers();
  }

  flush(): void {
    clearTimeout(this.#batchTimer);
    this.#batchTimer = undefined;
    sendBatch(this.windowId, [...this.#batch.values()]);
    this.#batch.clear();
  }

  open(): void {
    this.#openRequests += 1;
    clearTimeout(this.#expiryTimer);
  }

  close(): void {
    this.flush();
    this.#openRequests -= 1;
    if (this.#openRequests > 0) return;
    transferAccess.revokeTransfer(this.#id);
    this.expireLater();
  }

  expireLater(): void {
    if (this.#openRequests > 0) return;
    clearTimeout(this.#expiryTimer);
    const keepMs = this.snapshots.get(this.#id)?.status === "paused" ? KEEP_PAUSED_MS : KEEP_FINISHED_MS;
    this.#expiryTimer = setTimeout(() => routes.delete(this.#id), keepMs).unref();
  }

  #remember(item: TransferItem): void {
    const hasRoom = this.snapshots.size <= MAX_TRANSFER_HANDOFF_SNAPSHOTS;
    if (hasRoom || this.snapshots.has(item.id)) this.snapshots.set(item.id, item);
  }
}

/** Claims the transfer for the page. The caller closes the route when its request ends. */
export function openTransferRoute(transferId: string, sessionId: string, windowId: number): TransferRoute {
  transferAccess.claim(transferId, transferAccess.sessionOf(transferId) ?? sessionId, windowId);
  const route = routes.get(transferId) ?? new TransferRoute(transferId, sessionId, windowId);
  routes.set(transferId, route);
  route.open();
  return route;
}

export const routeOf = (transferId: string): TransferRoute | undefined => routes.get(transferId);

const routesOfSession = (sessionId: string) => [...routes.values()].filter((route) => route.sessionId === sessionId);

/** Returns what a page needs to restore a session's transfer list: the unfinished and the recently ended transfers. */
export const getActiveTransferSnapshots = (sessionId: string): TransferItem[] =>
  routesOfSession(sessionId).flatMap(({ snapshots }) => [...snapshots.values()]);

export function handoffSessionTransfers(sessionId: string, windowId: number): void {
  transferAccess.transferSession(sessionId, windowId);
  for (const route of routesOfSession(sessionId)) {
    route.windowId = windowId;
    route.flush();
  }
  sendBatch(windowId, getActiveTransferSnapshots(sessionId));
}

function sendBatch(windowId: number, items: TransferItem[]): void {
  for (const group of inGroups(items, MAX_ITEMS_PER_MESSAGE)) {
    sendToPage(windowId, IPC_CHANNELS.SFTP_BATCH_PROGRESS, group);
  }
}
