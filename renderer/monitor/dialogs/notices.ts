/*
 * Reports outcomes to the user as notifications: a failure with its translated text and the
 * error's message, or the result of copying to the clipboard, which arrives later without the
 * caller waiting for it.
 */
import { useAppStore } from "../../state/app-store.ts";
import { copyText } from "../../state/copy-text.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { type PlainTextKey, t } from "../../texts/index.ts";

export function notifyFailure(text: PlainTextKey, error: unknown, dedupeKey?: string): void {
  useAppStore.getState().addNotification({ type: "error", message: `${t(text)}: ${errorMessage(error)}`, dedupeKey });
}

export function copyToClipboard(text: string, notices: { copied: string; failed: string }): void {
  copyText(text).then(
    () => notify("success", notices.copied),
    () => notify("error", notices.failed),
  );
}
