import { isRunningTransferStatus, type TransferRecord } from "../../state/transfer-record.ts";

export const FILTERS = [
  { filter: "active", label: "transferPanel.filterActive" },
  { filter: "completed", label: "transferPanel.filterCompleted" },
  { filter: "failed", label: "transferPanel.filterFailed" },
  { filter: "all", label: "transferPanel.filterAll" },
] as const;

export type TransferFilter = (typeof FILTERS)[number]["filter"];
export type RowsByFilter = Record<TransferFilter, TransferRecord[]>;

export const isFailedStatus = (status: TransferRecord["status"]): boolean =>
  status === "failed" || status === "cancelled";

const grouped = new WeakMap<readonly TransferRecord[], RowsByFilter>();

/** The visible rows of each filter, newest first. The history of earlier runs is only among "all". */
export function rowsByFilter(transfers: readonly TransferRecord[]): RowsByFilter {
  let groups = grouped.get(transfers);
  if (groups) return groups;
  groups = { active: [], completed: [], failed: [], all: transfers.filter((row) => !row.hidden).reverse() };
  for (const row of groups.all) {
    if (row.isHistorical) continue;
    if (isRunningTransferStatus(row.status)) groups.active.push(row);
    else groups[isFailedStatus(row.status) ? "failed" : "completed"].push(row);
  }
  grouped.set(transfers, groups);
  return groups;
}
