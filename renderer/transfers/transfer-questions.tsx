import { useId, useState } from "react";
import type { FileVersion } from "../../bridge/records/transfers.ts";
import { Button } from "../kit/button.tsx";
import { Checkbox } from "../kit/checkbox.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { formatComparedSize, formatDateTime } from "../kit/format.ts";
import { ConfirmDialog } from "../kit/question/use-confirm.tsx";
import { useText } from "../texts/index.ts";
import { PasteConflictDialog } from "./paste-conflict-dialog.tsx";
import { type TransferQuestion, type UploadConflictAction, useTransferQuestions, withServerName } from "./questions.ts";
import "./transfer-questions.css";

const CHOICES = [
  { action: "overwrite", name: "Overwrite" },
  { action: "incremental", name: "Incremental" },
  { action: "mirror", name: "Mirror" },
  { action: "skip", name: "Skip" },
] as const;

const MESSAGES = {
  upload: { directory: "sftp.uploadDirConflictMessage", file: "sftp.uploadFileConflictMessage" },
  download: { directory: "sftp.dirConflictMessage", file: "sftp.localFileExistsMessage" },
} as const;

/** Draws the question that a transfer or a paste waits for. */
export function TransferQuestions() {
  const question = useTransferQuestions(({ questions }) => questions[0]);
  if (!question) return null;
  if ("conflict" in question) return <ConflictDialog key={question.id} question={question} />;
  if ("pasteConflict" in question) {
    return <PasteConflictDialog key={question.id} conflict={question.pasteConflict} onAnswer={question.answer} />;
  }
  return (
    <ConfirmDialog
      key={question.id}
      question={{ ...question.danger, danger: true }}
      onAnswer={() => question.answer(true)}
      onCancel={() => question.answer(false)}
    />
  );
}

function ConflictDialog({ question }: { question: Extract<TransferQuestion, { conflict: unknown }> }) {
  const { conflict, mayApplyToAll, answer } = question;
  const { sessionId, kind, isDirectory, isPacked, targetPath, changed } = conflict;
  const t = useText();
  const [appliesToAll, setAppliesToAll] = useState(false);
  const choose = (action: UploadConflictAction) => answer({ action, appliesToAll });
  const hintId = useId();
  const choices = CHOICES.filter(({ action }) => isDirectory || action === "overwrite" || action === "skip");
  return (
    <DialogShell
      isUnasked
      title={t(isDirectory ? "sftp.dirConflict" : "sftp.fileExists")}
      className="transfer-conflict"
      onClose={() => choose("cancel")}
    >
      <p>{t(changed ? "sftp.targetChangedMessage" : MESSAGES[kind][isDirectory ? "directory" : "file"])}</p>
      <p className="transfer-conflict__path">
        {kind === "upload" ? withServerName(sessionId, targetPath) : targetPath}
      </p>
      {changed && (
        <dl className="transfer-conflict__versions">
          <Version name={t("sftp.targetNow")} version={changed.target} other={changed.source} />
          {changed.source && (
            <Version name={t("sftp.targetReplacement")} version={changed.source} other={changed.target} />
          )}
        </dl>
      )}
      {mayApplyToAll && (
        <Checkbox
          checked={appliesToAll}
          onChange={setAppliesToAll}
          label={t(isDirectory || isPacked ? "fileConflict.allFolders" : "fileConflict.allFiles")}
        />
      )}
      {choices.map(({ action, name }) => (
        <div key={action} className="transfer-conflict__choice">
          <Button
            variant={action === "overwrite" ? "primary" : "secondary"}
            aria-describedby={hintId + action}
            onClick={() => choose(action)}
            data-dialog-initial-focus={action === "skip" || undefined}
            // A key that is held down must not answer the next questions too.
            onKeyDown={(event) => event.repeat && event.key !== "Tab" && event.preventDefault()}
          >
            {t(`sftp.conflict${name}`)}
          </Button>
          <span id={hintId + action}>
            {isPacked && action === "overwrite"
              ? t("sftp.conflictOverwritePackedHint")
              : t(`sftp.conflict${name}${kind === "upload" ? "Upload" : "Download"}Hint`)}
          </span>
        </div>
      ))}
    </DialogShell>
  );
}

function Version({ name, version, other }: { name: string; version: FileVersion; other?: FileVersion }) {
  return (
    <>
      <dt>{name}</dt>
      <dd>{formatComparedSize(version.size, other?.size)}</dd>
      <dd>{formatDateTime(version.mtime * 1000)}</dd>
    </>
  );
}
