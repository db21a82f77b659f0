import { MAX_KEPT_DIALOGS_LENGTH } from "../../bridge/limits.ts";
import { useQuickCommandStore } from "../quick-commands/quick-command-store.ts";
import { useAppStore } from "../state/app-store.ts";
import { onLeaving } from "../state/before-leaving.ts";
import { dialogDrafts } from "../state/dialog-drafts.ts";
import { logFailure } from "../state/page-log.ts";

const COPY_DELAY_MS = 1000;

/** Which dialogs are open, for what, and what was typed into them. */
const captureDialogs = () => {
  const { activeDialog, editConnection } = useAppStore.getState();
  const { dialog } = useQuickCommandStore.getState();
  return { app: { activeDialog, editConnection }, quickCommands: { dialog }, drafts: dialogDrafts.getState() };
};

/** Opens the dialogs into which something was typed when the page before this one crashed. */
export async function reopenDialogs(): Promise<void> {
  try {
    const text = await window.zyravik.system.fetchDialogs();
    if (!text) return;
    const { app, quickCommands, drafts }: ReturnType<typeof captureDialogs> = JSON.parse(text);
    dialogDrafts.setState(drafts, true);
    useQuickCommandStore.setState(quickCommands);
    useAppStore.setState(app);
  } catch (error) {
    logFailure("dialogs", error);
  }
}

/** Keeps a recent copy in the core's memory of what is typed into dialogs. The function returned ends that. */
export function keepDialogCopies(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function sendCopy(): void {
    clearTimeout(timer);
    timer = undefined;
    const hasDrafts = Object.keys(dialogDrafts.getState()).length > 0;
    const text = hasDrafts ? JSON.stringify(captureDialogs()) : "";
    window.zyravik.system.keepDialogs(text.length > MAX_KEPT_DIALOGS_LENGTH ? "" : text);
  }

  const endSaving = onLeaving(() => timer && sendCopy());
  const unsubscribe = dialogDrafts.subscribe((drafts, before) => {
    // Sent at once when a dialog closes: the next page must not open it again.
    if (Object.keys(drafts).length < Object.keys(before).length) sendCopy();
    else timer ??= setTimeout(sendCopy, COPY_DELAY_MS);
  });
  return () => {
    endSaving();
    unsubscribe();
    clearTimeout(timer);
  };
}
