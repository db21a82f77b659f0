import { type PlainTextKey, t } from "../texts/index.ts";
import { useAppStore } from "./app-store.ts";
import { errorMessage } from "./error-message.ts";
import { generateId } from "./generate-id.ts";
import type { NotificationType } from "./notifications.ts";

/** Shows a notice that goes by itself. */
export const notify = (type: NotificationType, message: string): void =>
  useAppStore.getState().addNotification({ type, message });

/** Shows what has failed, and why. With a `dedupeKey`, this is left out while a notice with the same key is shown. */
export function notifyFailure(what: PlainTextKey, error: unknown, dedupeKey?: string): void {
  useAppStore.getState().addNotification({ type: "error", message: `${t(what)}: ${errorMessage(error)}`, dedupeKey });
}

const SHOWN_AFTER_MS = 500;

/**
 * Shows a notice for as long as some work takes, unless that is done in a moment. With `cancel` it offers to stop it.
 */
export async function notifyWhile<Result>(
  message: string,
  work: Promise<Result>,
  cancel?: () => void,
): Promise<Result> {
  const dedupeKey = generateId();
  const { addNotification } = useAppStore.getState();
  const show = () =>
    addNotification({
      type: "info",
      message,
      isLasting: true,
      dedupeKey,
      ...(cancel && { action: { label: t("notification.stop"), run: cancel } }),
    });
  const timer = setTimeout(show, SHOWN_AFTER_MS);
  try {
    return await work;
  } finally {
    clearTimeout(timer);
    const { notifications, removeNotification } = useAppStore.getState();
    for (const shown of notifications) if (shown.dedupeKey === dedupeKey) removeNotification(shown.id);
  }
}
