import type { StateCreator } from "zustand";
import type { AppState } from "./app-store.ts";
import { generateId } from "./generate-id.ts";

export type NotificationType = "info" | "success" | "warning" | "error";

export interface NotificationInput {
  type: NotificationType;
  message: string;
  /** Milliseconds; the type decides when it is missing. */
  duration?: number;
  /** While a listed notice carries this key, no other with the same key is added. */
  dedupeKey?: string;
  /** A button that does something about what the notice tells of. */
  action?: { label: string; run(noticeId: string): void };
}

export interface NotificationItem extends NotificationInput {
  id: string;
  /** When it was added. */
  time: number;
}

export const MAX_NOTIFICATION_MESSAGE_LENGTH = 500;
const MAX_NOTIFICATIONS = 6;
export const NOTIFICATION_DURATIONS: Record<NotificationType, number> = {
  info: 3000,
  success: 2000,
  warning: 5000,
  error: 8000,
};

export interface NotificationSlice {
  /** Oldest first. */
  notifications: NotificationItem[];
  addNotification(notification: NotificationInput): void;
  removeNotification(id: string): void;
}

export const notificationSlice: StateCreator<AppState, [], [], NotificationSlice> = (set, get) => ({
  notifications: [],
  addNotification: (notification) => {
    const { notifications, removeNotification } = get();
    const { dedupeKey, type, duration = NOTIFICATION_DURATIONS[type] } = notification;
    if (dedupeKey && notifications.some((listed) => listed.dedupeKey === dedupeKey)) return;
    const message = normalizeNotificationMessage(notification.message);
    const item = { ...notification, message, id: generateId(), time: Date.now() };
    set({ notifications: [...notifications, item].slice(-MAX_NOTIFICATIONS) });
    setTimeout(() => removeNotification(item.id), duration);
  },
  removeNotification: (id) => {
    const { notifications } = get();
    if (notifications.some((listed) => listed.id === id)) {
      set({ notifications: notifications.filter((listed) => listed.id !== id) });
    }
  },
});

export function normalizeNotificationMessage(message: string): string {
  const oneLine = message.replace(/\s+/g, " ").trim();
  if (oneLine.length <= MAX_NOTIFICATION_MESSAGE_LENGTH) return oneLine;
  return `${oneLine.slice(0, MAX_NOTIFICATION_MESSAGE_LENGTH - 3)}...`;
}
