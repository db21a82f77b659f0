import { rootTransferId } from "../../../bridge/transfer-ids.ts";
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

/** The files of a folder come together. Those that move are on top, and the next ones follow in their turn. */
function inFolderOrder(newestFirst: TransferRecord[]): TransferRecord[] {
  const groups = Map.groupBy(newestFirst, ({ id }) => rootTransferId(id));
  if (groups.size === newestFirst.length) return newestFirst;
  return [...groups.values()].flatMap((files) => {
    const { moving = [], waiting = [] } = Object.groupBy(files.reverse(), ({ status }) =>
      status === "queued" ? "waiting" : "moving",
    );
    return [...moving, ...waiting];
  });
}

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
  groups.active = inFolderOrder(groups.active);
  grouped.set(transfers, groups);
  return groups;
}
