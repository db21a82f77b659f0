import { type CSSProperties, memo } from "react";
import { useText } from "../texts/index.ts";
import { joinClasses } from "./join-classes.ts";
import "./progress.css";

/** A strip along the top edge of its positioned container while something of unknown length is loading. */
export function PanelProgress() {
  const t = useText();
  return <div className="ui-panel-progress" role="progressbar" aria-label={t("contentState.loading")} />;
}

interface LoadingSpinnerProps {
  size?: number;
  className?: string;
  style?: CSSProperties;
}

export const LoadingSpinner = memo(function LoadingSpinner({ size = 16, className, style }: LoadingSpinnerProps) {
  return (
    <svg
      className={joinClasses("ui-spinner", className)}
      style={style}
      width={size}
      height={size}
      viewBox="0 0 16 16"
      fill="none"
      aria-hidden="true"
    >
      <circle cx="8" cy="8" r="6" strokeWidth="1.5" strokeLinecap="round" strokeDasharray="28" strokeDashoffset="8" />
    </svg>
  );
});
