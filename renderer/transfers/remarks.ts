import { notify } from "../state/notify.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { isRunningTransferStatus } from "../state/transfer-record.ts";
import { translateCoreFailure } from "../texts/core-failure.ts";
import { t } from "../texts/index.ts";

/** Transfers that end together share one notice. */
const COLLECTING_MS = 300;

/** Tells the user once what he should know of transfers that have completed. Their rows keep it. */
export function followRemarks(): () => void {
  let untold: { remark: string; sessionId: string }[] = [];
  const tell = () => {
    const [first, ...others] = untold;
    untold = [];
    if (!first) return;
    const remark = translateCoreFailure(first.remark);
    const told = others.length > 0 ? t("transferPanel.moreRemarks", { remark, count: others.length }) : remark;
    notify("warning", told, first.sessionId);
  };
  return useSftpStore.subscribe(({ transfers }, { transfers: before }) => {
    if (transfers === before) return;
    for (const [index, row] of transfers.entries()) {
      const earlier = before[index];
      if (!row.remarks || row === earlier || row.status !== "completed") continue;
      if (earlier?.id !== row.id || !isRunningTransferStatus(earlier.status)) continue;
      if (untold.length === 0) setTimeout(tell, COLLECTING_MS);
      untold.push(...row.remarks.map((remark) => ({ remark, sessionId: row.sessionId })));
    }
  });
}
