import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "lucide-react";
import { memo } from "react";
import { createPortal } from "react-dom";
import { Button } from "../kit/button.tsx";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { NOTIFICATION_DURATIONS, type NotificationItem } from "../state/notifications.ts";
import { useText } from "../texts/index.ts";
import "./notifications.css";

const ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, error: CircleAlert };

/** The notices of this window, oldest at the top. */
export function Notifications() {
  const notifications = useAppStore((state) => state.notifications);
  // In full screen the workbench is a layer of its own, which lies under open dialogs with all that it holds. Screen
  // readers read out what is added to the element, and so it is there before the first notice.
  return createPortal(
    <div className="notifications" aria-live="polite" aria-relevant="additions text">
      {notifications.map((notice) => (
        <Notice key={notice.id} notice={notice} />
      ))}
    </div>,
    document.body,
  );
}

const Notice = memo(function Notice({ notice }: { notice: NotificationItem }) {
  const t = useText();
  const removeNotification = useAppStore((state) => state.removeNotification);
  const { id, type, message, server, action, isLasting, duration = NOTIFICATION_DURATIONS[type] } = notice;
  // Where only one server is open, it is plain which one is meant.
  const isOneOfSeveral = useConnectionStore(({ sessions }) =>
    sessions.values().some(({ connectionName }) => connectionName !== server),
  );
  const Icon = ICONS[type];
  const isUrgent = type === "warning" || type === "error";
  return (
    <div className={`notice notice--${type}`} role={isUrgent ? "alert" : "status"} aria-atomic="true">
      <Icon className="notice__icon" aria-hidden="true" />
      <span className="notice__message">
        {message}
        {server && isOneOfSeveral && <span className="notice__server">{server}</span>}
      </span>
      {action && (
        <Button size="compact" onClick={() => action.run(id)}>
          {action.label}
        </Button>
      )}
      <Button
        size="compact"
        iconOnly
        icon={<X aria-hidden="true" />}
        aria-label={t("notification.close")}
        onClick={() => removeNotification(id)}
      />
      {!isLasting && <span className="notice__time-left" style={{ animationDuration: `${duration}ms` }} />}
    </div>
  );
});
