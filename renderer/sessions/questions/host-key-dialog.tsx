import { useRef } from "react";
import { Button } from "../../kit/button.tsx";
import { QuestionDialog } from "../../kit/question/question-dialog.tsx";
import type { HostKeyQuestion } from "../../state/session-questions.ts";
import { useText } from "../../texts/index.ts";
import { rememberHostKey } from "./known-hosts.ts";
import "./session-questions.css";

interface HostKeyDialogProps {
  info: HostKeyQuestion;
  onClose(): void;
}

/** Asks whether a server's key is the right one; the session waits for the answer. */
export function HostKeyDialog({ info, onClose }: HostKeyDialogProps) {
  const t = useText();
  const isAnswered = useRef(false);

  async function answer(accept: boolean, remember = false): Promise<void> {
    // A second answer would count for the next key that the session meets.
    if (isAnswered.current) return;
    isAnswered.current = true;
    window.zyravik.ssh.respondHostKey(info.sessionId, accept);
    if (remember) await rememberHostKey(info);
    onClose();
  }

  return (
    <QuestionDialog
      title={t("security.hostKeyTitle")}
      modalLayer="security"
      isUnasked
      onCancel={() => answer(false)}
      footer={
        <>
          <Button variant="secondary" onClick={() => answer(false)} data-dialog-initial-focus>
            {t("security.cancel")}
          </Button>
          <Button variant="secondary" onClick={() => answer(true)}>
            {t("security.acceptOnce")}
          </Button>
          <Button variant="primary" onClick={() => answer(true, true)}>
            {t("security.acceptAndSave")}
          </Button>
        </>
      }
    >
      <div className="session-question">
        <p>{t("security.hostKeyWarning", { host: info.host, port: info.port })}</p>
        <code className="session-question__fingerprint">{info.fingerprint}</code>
        <p className="session-question__hint">{t("security.hostKeyFingerprintHint")}</p>
      </div>
    </QuestionDialog>
  );
}
