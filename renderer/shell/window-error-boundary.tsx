import { type ErrorInfo, type ReactNode, useEffect } from "react";
import { Boundary, describe, type FailureProps, WARNING_SIGN } from "../chrome/error-boundary.tsx";
import { Button } from "../kit/button.tsx";
import { ModalAccessibilityHost } from "../kit/dialog/modal-accessibility-host.tsx";
import { useConfirm } from "../kit/question/use-confirm.tsx";
import { useAppStore } from "../state/app-store.ts";
import { logFailure } from "../state/page-log.ts";
import { reloadPage } from "../tab-transfer/page-reload.ts";
import { useText } from "../texts/index.ts";
import { answerCloseRequests } from "./close-request.ts";

/** Shows an error screen in place of the whole window when a view fails. */
export class ErrorBoundary extends Boundary<unknown> {
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    logFailure("ErrorBoundary", "Uncaught error:", error, componentStack);
  }

  override render(): ReactNode {
    const { failure } = this.state;
    return failure ? <WindowFailure error={failure.error} onRetry={this.retry} /> : this.props.children;
  }
}

/** Unsaved documents and sessions outlive the failed views, so this screen too asks before they are lost. */
function WindowFailure({ error, onRetry }: FailureProps) {
  const t = useText();
  const { message, stack } = describe(error);
  const { confirm, cancel, dialog } = useConfirm();
  // Such as why a document could not be saved. The notices' own view may be what has failed.
  const notice = useAppStore((state) => state.notifications.findLast(({ type }) => type === "error")?.message);
  useEffect(() => answerCloseRequests(confirm, cancel), [confirm, cancel]);

  return (
    <div className="window-failure" role="alert">
      <span className="window-failure__sign">{WARNING_SIGN}</span>
      <h2>{t("errorBoundary.unexpectedError")}</h2>
      <p className="window-failure__message">{message || t("errorBoundary.unknownError")}</p>
      <details className="window-failure__details">
        <summary>{t("errorBoundary.errorDetails")}</summary>
        <pre>{stack || t("errorBoundary.noStackInfo")}</pre>
      </details>
      <div className="window-failure__actions">
        <Button size="comfortable" variant="secondary" onClick={onRetry}>
          {t("errorBoundary.retry")}
        </Button>
        <Button size="comfortable" variant="primary" onClick={() => void reloadPage(confirm)}>
          {t("errorBoundary.reloadApp")}
        </Button>
      </div>
      {notice && <p className="window-failure__message">{notice}</p>}
      <ModalAccessibilityHost />
      {dialog}
    </div>
  );
}
