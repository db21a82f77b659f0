import type { NotificationType } from "./notifications.ts";
import { logFailure } from "./page-log.ts";

/** Session storage belongs to one window and outlives a reload of its page. */
const PENDING_NOTICE_KEY = "zyravik:pending-notice";

export interface PendingNotice {
  type: NotificationType;
  message: string;
}

/** Leaves a notice for the page that follows this one in the same window. */
export function queueNoticeForNextBoot(notice: PendingNotice): void {
  try {
    sessionStorage.setItem(PENDING_NOTICE_KEY, JSON.stringify(notice));
  } catch (error) {
    // Only the notice is lost, not the work that it reports.
    logFailure("notice", error);
  }
}

/** The notice left by the page before, once. */
export function takePendingNotice(): PendingNotice | null {
  try {
    const stored = sessionStorage.getItem(PENDING_NOTICE_KEY);
    sessionStorage.removeItem(PENDING_NOTICE_KEY);
    const notice: Partial<PendingNotice> | null = JSON.parse(stored || "null");
    if (typeof notice?.message !== "string" || !notice.message) return null;
    return { type: notice.type ?? "info", message: notice.message };
  } catch {
    return null;
  }
}
