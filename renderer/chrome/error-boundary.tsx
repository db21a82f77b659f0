/*
 * Catches what is thrown while the views below are rendered and puts a notice with a retry button
 * in their place. The base class turns the thrown value into state and clears it on retry; a
 * subclass adds the logging and decides what to draw. While no failure is set, the children are
 * rendered as they are.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { Button } from "../kit/button.tsx";
import { logFailure } from "../state/page-log.ts";
import { useText } from "../texts/index.ts";
import "./error-boundary.css";

export const WARNING_SIGN = "\u26A0\uFE0F";

/**
 * The wrapper makes a thrown null or undefined count as well: the object around it is truthy, so
 * the check in `render` still sees a failure.
 */
interface Failure {
  /** What was thrown, which need not be an error. */
  readonly error: unknown;
}

interface BoundaryState {
  failure: Failure | null;
}

export abstract class Boundary<Props> extends Component<Props & { children: ReactNode }, BoundaryState> {
  override state: BoundaryState = { failure: null };

  static getDerivedStateFromError(error: unknown): BoundaryState {
    return { failure: { error } };
  }

  /** Builds everything below again from its starting state. */
  protected readonly retry = (): void => this.setState({ failure: null });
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

export interface FailureProps {
  error: unknown;
  onRetry(): void;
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

/**
 * Anything but an `Error` gives an empty object, so a thrown string is shown as the unknown error,
 * as is an error with an empty message.
 */
export function describe(error: unknown): { message?: string; stack?: string } {
  return error instanceof Error ? error : {};
}
