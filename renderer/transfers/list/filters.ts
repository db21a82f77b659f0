import { rootTransferId } from "../../../bridge/transfer-ids.ts";
import { isFailedStatus, isRunningTransferStatus, type TransferRecord } from "../../state/transfer-record.ts";

export const FILTERS = [
  { filter: "active", label: "transferPanel.filterActive" },
  { filter: "completed", label: "transferPanel.filterCompleted" },
  { filter: "failed", label: "transferPanel.filterFailed" },
  { filter: "all", label: "transferPanel.filterAll" },
] as const;

export type TransferFilter = (typeof FILTERS)[number]["filter"];
export type RowsByFilter = Record<TransferFilter, TransferRecord[]>;

/** The files of a folder come together. Those that move are on top, and the next ones follow in their turn. */
function inFolderOrder(newestFirst: readonly TransferRecord[]): TransferRecord[] {
  const groups = new Map<string, Record<"moving" | "waiting", TransferRecord[]>>();
  let folder: string | undefined;
  let group: Record<"moving" | "waiting", TransferRecord[]> = { moving: [], waiting: [] };
  for (const row of newestFirst) {
    // Mostly the next file of the same folder. There may be hundreds of thousands.
    if (folder === undefined || !row.id.startsWith(folder)) {
      const rootId = rootTransferId(row.id);
      folder = `${rootId}:`;
      group = groups.get(rootId) ?? { moving: [], waiting: [] };
      groups.set(rootId, group);
    }
    group[row.status === "queued" ? "waiting" : "moving"].push(row);
  }
  return [...groups.values()].flatMap(({ moving, waiting }) => moving.reverse().concat(waiting.reverse()));
}

const isActive = ({ hidden, isHistorical, status }: TransferRecord): boolean =>
  !hidden && !isHistorical && isRunningTransferStatus(status);

/** For what is always in view: to group hundreds of thousands of rows takes much longer. */
export const countActive = (transfers: readonly TransferRecord[]): number =>
  transfers.reduce((count, row) => count + Number(isActive(row)), 0);

/** Those of earlier runs are tried again one by one. */
export const failedInThisRun = ({ failed }: RowsByFilter): TransferRecord[] =>
  failed.filter(({ isHistorical }) => !isHistorical);

const grouped = new WeakMap<readonly TransferRecord[], RowsByFilter>();

/** The visible rows of each filter, newest first, those of earlier runs included. */
export function rowsByFilter(transfers: readonly TransferRecord[]): RowsByFilter {
  let groups = grouped.get(transfers);
  if (groups) return groups;
  groups = { active: [], completed: [], failed: [], all: transfers.filter((row) => !row.hidden).reverse() };
  for (const row of groups.all) {
    if (isActive(row)) groups.active.push(row);
    else groups[isFailedStatus(row.status) ? "failed" : "completed"].push(row);
  }
  groups.active = inFolderOrder(groups.active);
  grouped.set(transfers, groups);
  return groups;
}
