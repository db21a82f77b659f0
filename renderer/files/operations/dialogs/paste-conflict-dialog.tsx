import { useState } from "react";
import { Button } from "../../../kit/button.tsx";
import { Checkbox } from "../../../kit/checkbox.tsx";
import { QuestionDialog } from "../../../kit/question/question-dialog.tsx";
import { useText } from "../../../texts/index.ts";
import { PASTE_CANCELLED, type PasteConflict, type PasteConflictAnswer } from "../questions.ts";

const ACTIONS = ["overwrite", "rename", "skip", "cancel"] as const;

interface Props {
  conflict: PasteConflict;
  onAnswer(answer: PasteConflictAnswer): void;
}

export function PasteConflictDialog({ conflict: { name, isFolder }, onAnswer }: Props) {
  const t = useText();
  const [appliesToAll, setAppliesToAll] = useState(false);
  return (
    <QuestionDialog
      title={t(isFolder ? "sftp.pasteFolderConflict" : "sftp.pasteConflict")}
      modalLayer="confirm"
      isUnasked
      onCancel={() => onAnswer(PASTE_CANCELLED)}
      footer={ACTIONS.map((action) => (
        <Button
          key={action}
          variant={action !== "overwrite" ? "secondary" : isFolder ? "danger" : "primary"}
          onClick={() => onAnswer({ action, appliesToAll })}
          data-dialog-initial-focus={action === "skip" || undefined}
        >
          {t(`sftp.${action}`)}
        </Button>
      ))}
    >
      <div className="file-dialog__stack paste-conflict">
        <p>{t(isFolder ? "sftp.pasteFolderConflictMessage" : "sftp.pasteConflictMessage")}</p>
        <p className="paste-conflict__name">{name}</p>
        {isFolder && <p>{t("sftp.pasteFolderConflictHint")}</p>}
        <Checkbox checked={appliesToAll} onChange={setAppliesToAll} label={t("sftp.applyToAll")} />
      </div>
    </QuestionDialog>
  );
}
