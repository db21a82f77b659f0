import type { TransferItem } from "./records/transfers.ts";

/** A file of a folder has the folder's transfer id with ":" and a number. */
export const rootTransferId = (id: string): string => id.replace(/:\d+$/, "");

/** Whether a folder's own row is shown in place of its files: before they are known, and after it was stopped. */
export const standsForFiles = ({ entryType, hidden, status }: Partial<TransferItem>): boolean =>
  entryType === "directory" && !hidden && status !== "completed";
