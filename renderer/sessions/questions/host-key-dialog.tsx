import { useRef } from "react";
import { Button } from "../../kit/button.tsx";
import { QuestionDialog } from "../../kit/question/question-dialog.tsx";
import type { HostKeyQuestion } from "../../state/session-questions.ts";
import { useText } from "../../texts/index.ts";
import { rememberHostKey } from "./known-hosts.ts";
import { useInputDelay } from "./use-input-delay.ts";
import "./session-questions.css";

interface HostKeyDialogProps {
  info: HostKeyQuestion;
  onClose(): void;
}

/** Asks whether a server's key is the right one; the session waits for the answer. */
export function HostKeyDialog({ info, onClose }: HostKeyDialogProps) {
  const t = useText();
  const acceptsInput = useInputDelay();
  const isAnswered = useRef(false);

  async function answer(accept: boolean, remember = false): Promise<void> {
    // A second answer would count for the next key that the session meets.
    if (!acceptsInput || isAnswered.current) return;
    isAnswered.current = true;
    window.zyravik.ssh.respondHostKey(info.sessionId, accept);
    if (remember) await rememberHostKey(info);
    onClose();
  }

  return (
    <QuestionDialog
      title={t("security.hostKeyTitle")}
      modalLayer="security"
      onCancel={() => answer(false)}
      footer={
        <div className="session-question__answers" inert={!acceptsInput}>
          <Button variant="secondary" onClick={() => answer(false)}>
            {t("security.cancel")}
          </Button>
          <Button variant="secondary" onClick={() => answer(true)}>
            {t("security.acceptOnce")}
          </Button>
          <Button variant="primary" onClick={() => answer(true, true)}>
            {t("security.acceptAndSave")}
          </Button>
        </div>
      }
    >
      <div className="session-question">
        <p>{t("security.hostKeyWarning", { host: info.host, port: info.port })}</p>
        {/* No answer has the focus at first: Enter may have been on its way to a terminal. */}
        <code className="session-question__fingerprint" tabIndex={-1} data-dialog-initial-focus>
          {info.fingerprint}
        </code>
        <p className="session-question__hint">{t("security.hostKeyFingerprintHint")}</p>
      </div>
    </QuestionDialog>
  );
}
