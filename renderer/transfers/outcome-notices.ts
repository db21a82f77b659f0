import { getParentPath } from "../remote-fs/paths.ts";
import { shortErrorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import type { TransferRecord } from "../state/transfer-record.ts";
import { t } from "../texts/index.ts";
import { localParent } from "./local-paths.ts";
import { flushTransferProgress } from "./progress-feed.ts";
import { nameOf, type TransferOutcome } from "./rows.ts";

/**
 * For transfers that this page has started. What a lost link has cut off is offered again instead when that is back. Of a
 * transfer that has moved to another window with its tab, there is no row, and that window tells.
 */
export function tellOwnOutcomes(outcomes: readonly TransferOutcome[]): void {
  flushTransferProgress();
  const { findTransfer } = useSftpStore.getState();
  tellOutcomes(outcomes.flatMap(({ id, status }) => (status === "stopped" ? [] : (findTransfer(id) ?? []))));
}

/** Tells how transfers have ended: the file or the number, where they have gone, and why the first one has failed. */
export function tellOutcomes(rows: readonly TransferRecord[]): void {
  const groups = Map.groupBy(rows, (row) => [row.sessionId, row.direction, targetDirectoryOf(row)].join("\0"));
  for (const group of groups.values()) {
    tellCompleted(group.filter(({ status }) => status === "completed"));
    tellFailed(group.filter(({ status }) => status === "failed"));
  }
}

const targetDirectoryOf = ({ direction, localPath, remotePath }: TransferRecord): string =>
  direction === "upload" ? getParentPath(remotePath) : localParent(localPath);

function tellCompleted(rows: readonly TransferRecord[]): void {
  const [first] = rows;
  if (!first) return;
  const count = rows.length;
  const isUpload = first.direction === "upload";
  const items = t(isUpload ? "sftp.itemCount" : "sftp.downloadCount", { count });
  const what = isUpload ? t("sftp.uploaded") : `${t("transferPanel.statusCompleted")}:`;
  notify("success", `${what} ${count === 1 ? nameOf(first) : items} → ${targetDirectoryOf(first)}`, first.sessionId);
}

function tellFailed(rows: readonly TransferRecord[]): void {
  const [first] = rows;
  if (!first) return;
  const count = rows.length;
  const what =
    first.direction === "upload"
      ? t("sftp.uploadFailedCount", { count })
      : `${t("transferPanel.statusFailed")}: ${t("sftp.downloadCount", { count })}`;
  notify("error", `${what}: ${nameOf(first)}: ${shortErrorMessage(first.error)}`, first.sessionId);
}
