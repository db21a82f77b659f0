import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button } from "../kit/button.tsx";
import { logFailure } from "../state/page-log.ts";
import { useText } from "../texts/index.ts";
import "./error-boundary.css";

const WARNING_SIGN = "\u26A0\uFE0F";

interface Failure {
  /** What was thrown, which need not be an error. */
  readonly error: unknown;
}

interface BoundaryState {
  failure: Failure | null;
}

abstract class Boundary<Props> extends Component<Props & { children: ReactNode }, BoundaryState> {
  override state: BoundaryState = { failure: null };

  static getDerivedStateFromError(error: unknown): BoundaryState {
    return { failure: { error } };
  }

  /** Builds everything below again from its starting state. */
  protected readonly retry = (): void => this.setState({ failure: null });
}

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

/** Keeps a failure inside one section of the workbench; the rest goes on working. */
export class SectionErrorBoundary extends Boundary<{ name: string }> {
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    logFailure("SectionErrorBoundary", `${this.props.name} crashed:`, error, componentStack);
  }

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return <SectionFailure name={this.props.name} error={failure.error} onRetry={this.retry} />;
  }
}

interface FailureProps {
  error: unknown;
  onRetry(): void;
}

function WindowFailure({ error, onRetry }: FailureProps) {
  const t = useText();
  const { message, stack } = describe(error);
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
        <Button size="comfortable" variant="primary" onClick={() => location.reload()}>
          {t("errorBoundary.reloadApp")}
        </Button>
      </div>
    </div>
  );
}

function SectionFailure({ name, error, onRetry }: FailureProps & { name: string }) {
  const t = useText();
  return (
    <div className="section-failure" role="alert">
      <span className="section-failure__sign">{WARNING_SIGN}</span>
      <p>{t("sectionError.sectionFailed", { name })}</p>
      <p className="section-failure__message">{describe(error).message || t("sectionError.unknownError")}</p>
      <Button size="compact" variant="secondary" onClick={onRetry}>
        {t("sectionError.retry")}
      </Button>
    </div>
  );
}

function describe(error: unknown): { message?: string; stack?: string } {
  return error instanceof Error ? error : {};
}
