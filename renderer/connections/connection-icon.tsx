import { joinClasses } from "../kit/join-classes.ts";
import "./connection-icon.css";

const getConnectionIconClass = (type: string): string =>
  `connection-icon connection-icon-${type === "rdp" ? "rdp" : "ssh"}`;

/** The icon beside a saved connection: a terminal, or the panes of a remote desktop. */
export function ConnectionIcon({ type, className }: { type: string; className?: string }) {
  const classes = joinClasses(getConnectionIconClass(type), className);
  if (type === "rdp") {
    return (
      <svg className={classes} viewBox="0 0 12 12" aria-hidden="true">
        <path d="M1.5 1.5h4v4h-4zM6.5 1.5h4v4h-4zM1.5 6.5h4v4h-4zM6.5 6.5h4v4h-4z" />
      </svg>
    );
  }
  return (
    <svg className={classes} viewBox="0 0 16 16" aria-hidden="true">
      <rect x="1.75" y="2.75" width="12.5" height="10.5" rx="1.25" />
      <path d="m4.75 6 2 2-2 2M8.5 10.25h2.75" />
    </svg>
  );
}
