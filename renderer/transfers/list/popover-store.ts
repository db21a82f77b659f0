import { create } from "zustand";
import { rootTransferId } from "../../../bridge/transfer-ids.ts";
import { onSessionReleased } from "../../state/session-lifecycle.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { isFailedStatus, isRunningTransferStatus, type TransferRecord } from "../../state/transfer-record.ts";
import type { TransferFilter } from "./filters.ts";

interface PopoverState {
  isOpen: boolean;
  filter: TransferFilter;
  /** The user has chosen the filter since the running transfers began. */
  isFilterChosen: boolean;
  /** The row actions under way, each as the row's id, a colon and the action. Changed in place: it can be large. */
  pendingActions: Set<string>;
  batchAction: "cancel" | "retry" | null;
}

export const usePopoverStore = create<PopoverState>(() => ({
  isOpen: false,
  filter: "all",
  isFilterChosen: false,
  pendingActions: new Set(),
  batchAction: null,
}));

export const chooseFilter = (filter: TransferFilter): void =>
  usePopoverStore.setState({ filter, isFilterChosen: true });

/**
 * By session: the transfers that came with it from another window or an earlier page, so that nobody has just started
 * them. Undefined while they are still arriving: all transfers of the session then count as taken over.
 */
const takenOver = new Map<string, Set<string> | undefined>();
onSessionReleased((sessionId) => takenOver.delete(sessionId));

/** All transfers of the session are taken over until the function returned is called. */
export function takeOverTransfers(sessionId: string): () => void {
  takenOver.set(sessionId, undefined);
  return () => {
    const rows = useSftpStore.getState().transfers.filter((row) => row.sessionId === sessionId);
    takenOver.set(sessionId, new Set(rows.map(({ id }) => rootTransferId(id))));
  };
}

/** The files of a folder may show up only later. */
const isTakenOver = ({ id, sessionId }: TransferRecord): boolean =>
  takenOver.has(sessionId) && (takenOver.get(sessionId)?.has(rootTransferId(id)) ?? true);

/** Opens the list for a new row, and shows what runs, then how it ended. */
export function followRowsInPopover(): () => void {
  const seenIds = new Set(useSftpStore.getState().transfers.map(({ id }) => id));
  /** Every row that has run since nothing did. A folder's hidden row keeps the batch going until its files show. */
  const batchIds = new Set<string>();

  const follow = (rows: readonly TransferRecord[], before: readonly TransferRecord[]) => {
    const wasRunning = batchIds.size > 0;
    let [isRunning, hasNewRow] = [false, false];
    for (const [index, row] of rows.entries()) {
      const { id, hidden, status } = row;
      // Unchanged rows have been counted before. There may be hundreds of thousands.
      if (wasRunning && row === before[index]) {
        isRunning ||= isRunningTransferStatus(status);
        continue;
      }
      const isNew = !hidden && !seenIds.has(id);
      if (isNew) seenIds.add(id);
      if (isNew && !isTakenOver(row)) hasNewRow = true;
      isRunning ||= isRunningTransferStatus(status);
      if (isRunningTransferStatus(status) || (isNew && wasRunning)) batchIds.add(id);
    }
    if (hasNewRow) usePopoverStore.setState({ isOpen: true });
    if (isRunning === wasRunning) return;
    if (isRunning) return usePopoverStore.setState({ filter: "active", isFilterChosen: false });
    const batch = rows.filter(({ id }) => batchIds.has(id));
    batchIds.clear();
    if (batch.length === 0 || usePopoverStore.getState().isFilterChosen) return;
    usePopoverStore.setState({ filter: batch.some(({ status }) => isFailedStatus(status)) ? "failed" : "completed" });
  };
  return useSftpStore.subscribe(({ transfers }, before) => {
    if (transfers !== before.transfers) follow(transfers, before.transfers);
  });
}
