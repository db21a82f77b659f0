import type { TransferItem } from "../../bridge/records/transfers.ts";
import { rootTransferId } from "../../bridge/transfer-ids.ts";
import { connectedSessionInFront, useConnectionStore } from "../state/connection-store.ts";
import { logFailure } from "../state/page-log.ts";
import { onSessionReleased } from "../state/session-lifecycle.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus, type TransferRecord } from "../state/transfer-record.ts";
import { offerToContinue } from "./cut-off.ts";
import { isToBeOpened } from "./download.ts";
import { tellOutcomes } from "./outcome-notices.ts";
import { flushTransferProgress } from "./progress-feed.ts";
import { isOfSameConnection } from "./rows.ts";
import { showUploaded } from "./upload.ts";

const RESUME_QUERY_DELAY_MS = 2000;
/** As long as the core keeps what has arrived of a file. */
const OFFERED_MS = 24 * 60 * 60 * 1000;

/** Asks the core what runs, and what could be resumed, whenever a connected session comes to the front. */
export function followSessionTransfers(): () => void {
  const seen = new Set<string>();
  let followed: string | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    const sessionId = connectedSessionInFront();
    if (sessionId === followed) return;
    followed = sessionId;
    clearTimeout(timer);
    if (!sessionId) return;
    void loadActiveTransfers(sessionId, !seen.has(sessionId));
    seen.add(sessionId);
    timer = setTimeout(offerResumableTransfers, RESUME_QUERY_DELAY_MS, sessionId);
  };
  const unsubscribe = useConnectionStore.subscribe(follow);
  follow();
  return () => {
    unsubscribe();
    clearTimeout(timer);
  };
}

/** The core also names what has just finished; a row that the user has cleared does not come back for that. */
async function loadActiveTransfers(sessionId: string, isNewToPage: boolean): Promise<void> {
  try {
    const items = await window.zyravik.sftp.getActiveTransfers(sessionId);
    flushTransferProgress();
    const { transfers, batchUpdateTransfers } = useSftpStore.getState();
    const listed = new Set(transfers.map(({ id }) => id));
    batchUpdateTransfers(items.filter(({ id, status }) => listed.has(id) || isRunningTransferStatus(status)));
    if (isNewToPage) followTakenOver(sessionId, items);
  } catch (error) {
    logFailure("active-transfers", error);
  }
}

const takenOverIds = new Set<string>();

/**
 * Notifies the user when transfers end that were started by another page, or by this one before a reload, and lists the
 * targets of uploads again. For all others, the code that has started them does both.
 */
export function followTakenOver(sessionId: string, items: readonly TransferItem[]): void {
  const running = items.filter(
    ({ id, status }) => isRunningTransferStatus(status) && !takenOverIds.has(rootTransferId(id)),
  );
  const ids = new Set(running.map(({ id }) => rootTransferId(id)));
  if (ids.size === 0) return;
  for (const id of ids) takenOverIds.add(id);
  const untold: TransferRecord[] = [];
  const subscriptions = [
    useSftpStore.subscribe(({ transfers }, before) => {
      if (transfers === before.transfers) return;
      const ended = transfers.filter(({ id, status }) => !isRunningTransferStatus(status) && ids.delete(id));
      if (ended.length === 0) return;
      untold.push(...ended);
      const uploads = ended.filter(({ direction }) => direction === "upload");
      void showUploaded(
        sessionId,
        uploads.map(({ remotePath }) => remotePath),
      );
      // Paused transfers are not waited for: they may stay paused for days.
      if (!transfers.some(({ id, status }) => ids.has(id) && status !== "paused"))
        tellOutcomes(untold.splice(0).filter(({ id }) => !isToBeOpened(id)));
      if (ids.size === 0) stop();
    }),
    onSessionReleased((released) => released === sessionId && stop()),
  ];
  function stop(): void {
    for (const unsubscribe of subscriptions) unsubscribe();
    for (const id of ids) takenOverIds.delete(id);
  }
}

/** The folders that an earlier run has not completed. Their rows are all that is known of them. */
const cutOffFolders = (rows: readonly TransferRecord[], sessionId: string): TransferRecord[] =>
  rows
    .filter(({ isHistorical, entryType, canResume }) => isHistorical && entryType === "directory" && canResume)
    // A folder that the user has cancelled has no error.
    .filter((row) => row.error && (row.startedAt ?? 0) > Date.now() - OFFERED_MS && isOfSameConnection(row, sessionId))
    .map((row) => ({ ...row, sessionId }));

async function offerResumableTransfers(sessionId: string): Promise<void> {
  try {
    const records = await window.zyravik.sftp.getResumableTransfers(sessionId);
    flushTransferProgress();
    const { transfers, batchUpdateTransfers } = useSftpStore.getState();
    const known = new Set(transfers.filter((row) => !row.isHistorical).map(({ id }) => id));
    const found = [...records.filter(({ id }) => !known.has(id)), ...cutOffFolders(transfers, sessionId)];
    batchUpdateTransfers(found);
    offerToContinue(
      sessionId,
      found.map(({ id }) => id),
      "transferPanel.unfinished",
    );
  } catch (error) {
    logFailure("resumable-transfers", error);
  }
}
