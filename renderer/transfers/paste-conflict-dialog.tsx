import { useState } from "react";
import { Button } from "../kit/button.tsx";
import { Checkbox } from "../kit/checkbox.tsx";
import { QuestionDialog } from "../kit/question/question-dialog.tsx";
import { useText } from "../texts/index.ts";
import { type PasteConflict, type PasteConflictAnswer, withServerName } from "./questions.ts";

const ACTIONS = ["rename", "skip", "cancel"] as const;

interface Props {
  conflict: PasteConflict;
  onAnswer(answer: PasteConflictAnswer): void;
}

export function PasteConflictDialog({ conflict: { sessionId, targetPath, isFolder, isItself }, onAnswer }: Props) {
  const t = useText();
  const [appliesToAll, setAppliesToAll] = useState(false);
  const actions = isItself ? ACTIONS : (["overwrite", ...ACTIONS] as const);
  // Whoever pastes a file where it lies wants another one.
  const safest = isItself ? "rename" : "skip";
  return (
    <QuestionDialog
      title={t(isFolder ? "sftp.pasteFolderConflict" : "sftp.pasteConflict")}
      modalLayer="confirm"
      isUnasked
      onCancel={() => onAnswer({ action: "cancel", appliesToAll: false })}
      footer={actions.map((action) => (
        <Button
          key={action}
          variant={action !== "overwrite" ? "secondary" : isFolder ? "danger" : "primary"}
          onClick={() => onAnswer({ action, appliesToAll })}
          data-dialog-initial-focus={action === safest || undefined}
        >
          {t(`sftp.${action}`)}
        </Button>
      ))}
    >
      <div className="paste-conflict">
        <p>{t(isFolder ? "sftp.pasteFolderConflictMessage" : "sftp.pasteConflictMessage")}</p>
        <p className="paste-conflict__name">{withServerName(sessionId, targetPath)}</p>
        {isFolder && !isItself && <p>{t("sftp.pasteFolderConflictHint")}</p>}
        <Checkbox checked={appliesToAll} onChange={setAppliesToAll} label={t("sftp.applyToAll")} />
      </div>
    </QuestionDialog>
  );
}
