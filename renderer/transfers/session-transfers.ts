import { connectedSessionInFront, useConnectionStore } from "../state/connection-store.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus } from "../state/transfer-record.ts";
import { t } from "../texts/index.ts";
import { flushTransferProgress } from "./progress-feed.ts";

const RESUME_QUERY_DELAY_MS = 2000;

/** Asks the core what runs, and what could be resumed, whenever a connected session comes to the front. */
export function followSessionTransfers(): () => void {
  let followed: string | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const follow = () => {
    const sessionId = connectedSessionInFront();
    if (sessionId === followed) return;
    followed = sessionId;
    clearTimeout(timer);
    if (!sessionId) return;
    void loadActiveTransfers(sessionId);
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
export async function loadActiveTransfers(sessionId: string): Promise<void> {
  try {
    const items = await window.zyravik.sftp.getActiveTransfers(sessionId);
    flushTransferProgress();
    const { transfers, batchUpdateTransfers } = useSftpStore.getState();
    const listed = new Set(transfers.map(({ id }) => id));
    batchUpdateTransfers(items.filter(({ id, status }) => listed.has(id) || isRunningTransferStatus(status)));
  } catch (error) {
    logFailure("active transfers", error);
  }
}

async function offerResumableTransfers(sessionId: string): Promise<void> {
  try {
    const records = await window.zyravik.sftp.getResumableTransfers(sessionId);
    flushTransferProgress();
    const { transfers, batchUpdateTransfers } = useSftpStore.getState();
    const known = new Set(transfers.filter((row) => !row.isHistorical).map(({ id }) => id));
    const count = records.filter(({ id }) => !known.has(id)).length;
    if (count > 0) notify("info", t("sftp.resumableFound", { count }));
    // A row that the user has paused stays paused.
    const running = new Set(transfers.filter((row) => isRunningTransferStatus(row.status)).map(({ id }) => id));
    batchUpdateTransfers(records.filter(({ id }) => !running.has(id)));
  } catch (error) {
    logFailure("resumable transfers", error);
  }
}
