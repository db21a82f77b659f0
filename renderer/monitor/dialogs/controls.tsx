import { RefreshCw } from "lucide-react";
import type { ReactNode } from "react";
import { Banner } from "../../kit/banner.tsx";
import { Button, type ButtonProps } from "../../kit/button.tsx";
import { Needle } from "../../kit/needle.tsx";
import { LoadingSpinner } from "../../kit/progress.tsx";
import { useActiveSessionId } from "../../remote-fs/active-session.ts";
import { useText } from "../../texts/index.ts";
import "./dialogs.css";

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
