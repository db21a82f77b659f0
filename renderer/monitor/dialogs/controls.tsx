import { RefreshCw } from "lucide-react";
import type { ReactNode } from "react";
import { Banner } from "../../kit/banner.tsx";
import { Button, type ButtonProps } from "../../kit/button.tsx";
import { DialogShell, type DialogShellProps } from "../../kit/dialog/dialog-shell.tsx";
import { formatTime } from "../../kit/format.ts";
import { joinClasses } from "../../kit/join-classes.ts";
import { Needle } from "../../kit/needle.tsx";
import { LoadingSpinner } from "../../kit/progress.tsx";
import { useActiveSessionId } from "../../remote-fs/active-session.ts";
import { useText } from "../../texts/index.ts";
import { useMonitorState } from "../use-monitor-state.ts";
import "./dialogs.css";

interface MonitorDialogProps extends DialogShellProps {
  /** Undefined while no session is connected. */
  sessionId: string | undefined;
  /** Set if the figures are old and the dialog itself says so. */
  hasOldFigures?: boolean;
}

/** A dialog with figures of a server. It dims them when they are old, and says so if the monitor has stalled. */
export function MonitorDialog({ sessionId, hasOldFigures, className, children, ...shell }: MonitorDialogProps) {
  const t = useText();
  const { stoppedAt } = useMonitorState(sessionId ?? "", sessionId !== undefined);
  const isStalled = stoppedAt !== undefined;
  return (
    <DialogShell
      {...shell}
      className={joinClasses("monitor-dialog", className, (isStalled || hasOldFigures) && "has-old-figures")}
    >
      {isStalled && !hasOldFigures && (
        <Banner tone="warning">{t("monitor.staleBanner", { time: formatTime(stoppedAt) })}</Banner>
      )}
      {children}
    </DialogShell>
  );
}

export function RefreshButton(button: ButtonProps) {
  return <Button variant="secondary" size="compact" icon={<RefreshCw aria-hidden="true" />} {...button} />;
}

/** Says that figures are missing or old, beside the button that tries again. */
export function RetryBanner({ text, ...button }: ButtonProps & { text: string }) {
  return (
    <Banner tone="warning">
      <span className="monitor-dialog__warning">{text}</span>
      <RefreshButton {...button} />
    </Banner>
  );
}

/** Stands in the place of figures that are not there. */
export function Placeholder({ isBusy = false, children }: { isBusy?: boolean; children: ReactNode }) {
  return (
    <div className="monitor-dialog__placeholder">
      {isBusy && <LoadingSpinner />}
      {children}
    </div>
  );
}

/** Stands in the place of what only a connected server has. */
export function NotConnected() {
  const t = useText();
  const hasSession = useActiveSessionId() !== undefined;
  return (
    <Placeholder>{t(hasSession ? "monitor.sessionNotConnected" : "processManager.connectServerFirst")}</Placeholder>
  );
}

/** A table cell with a figure over its bar. */
export function ShareCell({
  percent,
  tone,
  children,
}: {
  percent: number;
  tone: "green" | "orange";
  children: ReactNode;
}) {
  return (
    <td className="is-number monitor-dialog__share">
      {children}
      <Needle inCell tone={tone} share={percent / 100} />
    </td>
  );
}
