import type { TransferItem, TransferStatus } from "../../bridge/records/transfers.ts";

export interface TransferSlice {
  /** The transfers of the window's sessions, oldest first. */
  transfers: TransferItem[];
}

export const transferSlice = (): TransferSlice => ({ transfers: [] });

/** Whether a transfer still has something to do; a paused one has. */
export const isRunningTransferStatus = (status: TransferStatus): boolean =>
  status === "queued" || status === "transferring" || status === "paused";
