/*
 * Hands in the form, either to save the connection or to save it and then connect. Both ways go
 * through `submit`, which validates, stores the record and reports a failure, and differ only in
 * the callback that runs after a successful save. A ref and a state track the same run: the ref
 * blocks a second one, the state is for display.
 */
import { useRef, useState } from "react";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { type ConnectAndWaitResult, useConnectAndWait } from "../../sessions/connect.ts";
import { getSshHint } from "../../sessions/ssh-errors.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { isAskingUser } from "../../state/session-questions.ts";
import { t } from "../../texts/index.ts";
import { emptyTabInFront } from "../use-library.ts";
import type { ConnectionDialogProps } from "./connection-dialog.tsx";
import { useEditor } from "./editor-store.ts";
import { saveConnection } from "./save-connection.ts";

/** The two ways in which the form is handed in. `running` is the one in flight; it takes no other beside it. */
export function useSubmission({ onClose, onConnected, defaultAnchorId, targetTabId }: ConnectionDialogProps) {
  const { stored, validate, setSubmitError } = useEditor();
  const [running, setRunning] = useState<"save" | "connect">();
  // State changes only with the next render, so two quick clicks would both see it unset. The ref
  // changes at once.
  const isRunning = useRef(false);
  // Chosen once, when the form first renders; a later change of the tab in front doesn't move the
  // target.
  const [tabId] = useState(() => targetTabId ?? emptyTabInFront());
  const connectAndWait = useConnectAndWait();

  /** Returns whether the connection was saved. */
  const submit = async (action: "save" | "connect", onSaved: (saved: ConnectionConfig) => void) => {
    if (isRunning.current) return false;
    // Comes before the lock, so an invalid form leaves nothing to release.
    const config = validate();
    if (!config) return false;
    isRunning.current = true;
    setRunning(action);
    try {
      onSaved(await saveConnection(config, stored, defaultAnchorId));
      return true;
    } catch (error) {
      const reason = errorMessage(error) || t("connectionDialog.unknownError");
      const message = `${t("connectionDialog.saveFailed")}: ${reason}`;
      setSubmitError(message);
      notify("error", message);
      return false;
    } finally {
      // Released on failure too, so that the form can be handed in again.
      isRunning.current = false;
      setRunning(undefined);
    }
  };

  const save = () =>
    submit("save", () => {
      notify("success", t(`connectionDialog.${stored ? "connectionConfigUpdated" : "connectionConfigAdded"}`));
      onClose();
    });

  // Resolves once the record is saved, without waiting for the connection. A later rejection is
  // handled by the second callback of `then`, not by `submit`.
  const connect = () =>
    submit("connect", (saved) => {
      onConnected?.();
      onClose();
      // The form is gone by the time the server answers.
      connectAndWait(saved, tabId).then(notifyOutcome, (error) =>
        notify("error", errorMessage(error) || t("connectionDialog.connectFailed")),
      );
    });

  return { running, save, connect };
}

/**
 * Only errors are announced, with the hint for the message if there is one and the raw message
 * otherwise.
 */
function notifyOutcome({ status, sessionId, error = "" }: ConnectAndWaitResult): void {
  // The question for another password says it already.
  if (status === "error" && !isAskingUser(sessionId)) notify("error", getSshHint(error) ?? error);
}
