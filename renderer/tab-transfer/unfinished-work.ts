import type { TabState } from "../../bridge/records/windows.ts";
import { documentsInSaving, saveFile } from "../documents/save-file.ts";
import { type Batch, unfinishedBatches } from "../files/operations/batches.ts";
import { compress, duplicate } from "../files/operations/duplicate-and-compress.ts";
import { runPaste } from "../files/operations/file-clipboard.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { t } from "../texts/index.ts";
import { uploadFiles, uploadsInPreparation } from "../transfers/upload.ts";

export const captureUnfinishedWork = (sessionId: string) => ({
  batches: unfinishedBatches(sessionId),
  uploads: uploadsInPreparation(sessionId),
  saves: documentsInSaving(sessionId),
});

/** Goes on with what the page before has not begun. Call it only when the session cannot go back to that page. */
export function continueWork(sessionId: string, { unfinishedWork }: Partial<TabState>): void {
  if (!unfinishedWork) return;
  const { batches, uploads, saves } = unfinishedWork as ReturnType<typeof captureUnfinishedWork>;
  const work = [
    ...batches.map((batch) => continueBatch(sessionId, batch)),
    ...uploads.map(({ files, directory }) => uploadFiles(sessionId, files, directory)),
    ...saves.map(saveFile),
  ];
  for (const one of work) one.catch((error) => logFailure("sftp", error));
}

/** After a crash, nobody knows how far the page had come. */
export function tellOfInterruptedWork({ unfinishedWork }: Partial<TabState>): void {
  const { batches = [] } = (unfinishedWork ?? {}) as Partial<ReturnType<typeof captureUnfinishedWork>>;
  if (batches.length > 0) notify("warning", t("sftp.changesInterrupted"));
}

function continueBatch(sessionId: string, batch: Batch): Promise<void> {
  if (batch.kind === "paste") return runPaste(sessionId, batch);
  return (batch.kind === "duplicate" ? duplicate : compress)(sessionId, batch.paths);
}
