import { type ComponentType, lazy, Suspense, useEffect, useReducer, useState } from "react";
import { DialogOverlay } from "../kit/dialog/dialog-overlay.tsx";
import { LoadingSpinner } from "../kit/progress.tsx";
import { HostKeyDialog } from "../sessions/questions/host-key-dialog.tsx";
import { LoginQuestionDialog } from "../sessions/questions/login-question-dialog.tsx";
import { PasswordRetryDialog } from "../sessions/questions/password-retry-dialog.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import type { DialogId } from "../state/dialogs.ts";
import type { DialogProps } from "../state/open-dialog.ts";
import { logFailure } from "../state/page-log.ts";
import { endQuestion, useSessionQuestions } from "../state/session-questions.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { PendingReleaseNotes } from "../updates/release-notes/update-notes-dialog.tsx";
import { DIALOGS } from "./dialog-table.ts";

const DebugPanel = lazy(async () => ({ default: (await import("./debug-panel.tsx")).DebugPanel }));

/** The one place that shows the large dialogs, the questions of sessions and the debug panel. */
export function DialogHost() {
  const activeDialog = useAppStore((state) => state.activeDialog);
  const debugVisible = useWorkbenchStore((state) => state.debugVisible);
  useEffect(preloadDialogs, []);
  // When a dialog's failure has replaced the whole window by the error screen, trying again must not open it once more.
  useEffect(() => useAppStore.getState().closeDialog, []);
  return (
    <>
      <Suspense>{debugVisible && <DebugPanel />}</Suspense>
      {activeDialog && <OpenDialog key={activeDialog} dialog={activeDialog} />}
      <PendingReleaseNotes />
      <FirstQuestion />
    </>
  );
}

const loadedDialogs = new Map<DialogId, ComponentType<DialogProps>>();

async function loadDialog(dialog: DialogId): Promise<void> {
  loadedDialogs.set(dialog, await DIALOGS[dialog]());
}

/** Opening a dialog should take a frame, not a download. A detached window loads its tab first. */
function preloadDialogs(): () => void {
  let request: number | undefined;
  const begin = () => {
    if (request !== undefined || useConnectionStore.getState().tabs.length === 0) return;
    request = requestIdleCallback(async () => {
      for (const dialog of Object.keys(DIALOGS) as DialogId[]) {
        // The user is told of this failure when he opens the dialog.
        await loadDialog(dialog).catch((error) => logFailure("dialogs", error));
      }
    });
  };
  const unsubscribe = useConnectionStore.subscribe(begin);
  begin();
  return () => {
    unsubscribe();
    if (request !== undefined) cancelIdleCallback(request);
  };
}

/** Draws a loaded dialog at once: a lazy component would first show its placeholder for a moment. */
function OpenDialog({ dialog }: { dialog: DialogId }) {
  const closeDialog = useAppStore((state) => state.closeDialog);
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const [failure, setFailure] = useState<{ reason: unknown } | null>(null);
  const Dialog = loadedDialogs.get(dialog);
  useEffect(() => {
    if (!loadedDialogs.has(dialog)) loadDialog(dialog).then(drawAgain, (reason) => setFailure({ reason }));
  }, [dialog]);
  if (failure) throw failure.reason;
  if (Dialog) return <Dialog onClose={closeDialog} />;
  return (
    <DialogOverlay className="ui-dialog-loading-overlay">
      <LoadingSpinner size={32} />
    </DialogOverlay>
  );
}

/** Shows one question at a time, so that nothing changes under the pointer of a user who is about to answer. */
function FirstQuestion() {
  const question = useSessionQuestions((state) => state.questions[0]);
  if (!question) return null;
  const onClose = () => endQuestion(question.id);
  if (question.kind === "host-key") {
    return <HostKeyDialog key={question.id} info={question.info} onClose={onClose} />;
  }
  if (question.kind === "login") {
    return <LoginQuestionDialog key={question.id} info={question.info} onClose={onClose} />;
  }
  return <PasswordRetryDialog key={question.id} info={question.info} onClose={onClose} />;
}
