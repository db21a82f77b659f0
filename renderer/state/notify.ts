import { useAppStore } from "./app-store.ts";
import type { NotificationType } from "./notifications.ts";

/** Shows a notice that goes by itself. */
export const notify = (type: NotificationType, message: string): void =>
  useAppStore.getState().addNotification({ type, message });
