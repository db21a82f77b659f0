import type { ComponentProps, ReactNode } from "react";
import { joinClasses } from "./join-classes.ts";
import { LoadingSpinner } from "./progress.tsx";
import { Tooltip } from "./tooltip/tooltip.tsx";
import "./button.css";

export interface ButtonProps extends ComponentProps<"button"> {
  variant?: "ghost" | "primary" | "secondary" | "danger";
  size?: "standard" | "compact" | "comfortable";
  /** Draws a bare button that looks only as the caller's classes say. */
  unstyled?: boolean;
  icon?: ReactNode;
  /** Draws no content: name the button with `aria-label`, or give it a tooltip. */
  iconOnly?: boolean;
  selected?: boolean;
  /** Something the button started is running: it shows so and takes no clicks. */
  loading?: boolean;
  tooltip?: string;
  tooltipShortcut?: string;
  tooltipNowrap?: boolean;
}

export function Button({
  variant = "ghost",
  size = "standard",
  unstyled = false,
  icon,
  iconOnly = false,
  selected = false,
  loading = false,
  tooltip,
  tooltipShortcut,
  tooltipNowrap,
  className,
  disabled = false,
  type = "button",
  children,
  ...attributes
}: ButtonProps) {
  const look = !unstyled && [
    "ui-button",
    `ui-button--${variant}`,
    `ui-button--${size}`,
    iconOnly && "ui-button--icon-only",
    selected && "is-selected",
  ];
  const button = (
    <button
      {...attributes}
      type={type}
      disabled={disabled || loading}
      className={joinClasses(...(look || []), className) || undefined}
    >
      {loading ? <LoadingSpinner className="ui-button__loader" /> : icon}
      {!iconOnly && children}
    </button>
  );
  if (!tooltip) return button;
  return (
    <Tooltip content={tooltip} shortcut={tooltipShortcut} nowrap={tooltipNowrap}>
      {button}
    </Tooltip>
  );
}
