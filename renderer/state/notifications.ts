import type { StateCreator } from "zustand";
import type { AppState } from "./app-store.ts";
import { generateId } from "./generate-id.ts";

export type NotificationType = "info" | "success" | "warning" | "error";

export interface NotificationInput {
  type: NotificationType;
  message: string;
  /** The name of the server that it is about. */
  server?: string | undefined;
  /** Milliseconds; the type decides when it is missing. */
  duration?: number;
  /** Stays until it is removed, because it tells of something that still runs. */
  isLasting?: boolean;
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

const MAX_NOTIFICATION_MESSAGE_LENGTH = 500;
/** How many are shown at once, beside the lasting ones. */
const MAX_SHOWN = 6;
export const NOTIFICATION_DURATIONS: Record<NotificationType, number> = {
  info: 3000,
  success: 2000,
  warning: 5000,
  error: 8000,
};

export interface NotificationSlice {
  /** What is shown, oldest first. */
  notifications: NotificationItem[];
  /** What is shown as soon as there is room. Its time begins only then. */
  waitingNotifications: NotificationItem[];
  addNotification(notification: NotificationInput): void;
  removeNotification(id: string): void;
}

export const notificationSlice: StateCreator<AppState, [], [], NotificationSlice> = (set, get) => {
  const hasRoom = () => get().notifications.filter(({ isLasting }) => !isLasting).length < MAX_SHOWN;

  function show(item: NotificationItem): void {
    set(({ notifications }) => ({ notifications: [...notifications, item] }));
    const { id, type, isLasting, duration = NOTIFICATION_DURATIONS[type] } = item;
    if (!isLasting) setTimeout(() => get().removeNotification(id), duration);
  }

  return {
    notifications: [],
    waitingNotifications: [],
    addNotification: (notification) => {
      const { notifications, waitingNotifications } = get();
      const { dedupeKey, isLasting } = notification;
      const listed = [...notifications, ...waitingNotifications];
      if (dedupeKey && listed.some((one) => one.dedupeKey === dedupeKey)) return;
      const message = normalizeNotificationMessage(notification.message);
      const item = { ...notification, message, id: generateId(), time: Date.now() };
      if (isLasting || hasRoom()) show(item);
      else set({ waitingNotifications: [...waitingNotifications, item] });
    },
    removeNotification: (id) => {
      const without = (items: NotificationItem[]) =>
        items.some((item) => item.id === id) ? items.filter((item) => item.id !== id) : items;
      set(({ notifications, waitingNotifications }) => ({
        notifications: without(notifications),
        waitingNotifications: without(waitingNotifications),
      }));
      const [next, ...waiting] = get().waitingNotifications;
      if (!next || !hasRoom()) return;
      set({ waitingNotifications: waiting });
      show(next);
    },
  };
};

function normalizeNotificationMessage(message: string): string {
  const oneLine = message.replace(/\s+/g, " ").trim();
  if (oneLine.length <= MAX_NOTIFICATION_MESSAGE_LENGTH) return oneLine;
  return `${oneLine.slice(0, MAX_NOTIFICATION_MESSAGE_LENGTH - 3)}...`;
}
