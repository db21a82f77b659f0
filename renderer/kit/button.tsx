import { type ComponentProps, type ReactNode, useLayoutEffect, useMemo, useRef } from "react";
import { joinClasses } from "./join-classes.ts";
import { mergeRefs } from "./merge-refs.ts";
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
  ref,
  children,
  ...attributes
}: ButtonProps) {
  const element = useRef<HTMLButtonElement>(null);
  const holders = useMemo(() => mergeRefs(element, ref), [ref]);
  useFocusAfterLoading(element, loading);

  const look = !unstyled && [
    "ui-button",
    `ui-button--${variant}`,
    `ui-button--${size}`,
    iconOnly && "ui-button--icon-only",
    selected && "is-selected",
  ];
  const button = (
    <button
      aria-label={iconOnly ? tooltip : undefined}
      {...attributes}
      ref={holders}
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

/** A disabled button can't hold the focus: one that is busy takes it back when it is done, if nothing else has it. */
function useFocusAfterLoading(element: { current: HTMLButtonElement | null }, loading: boolean): void {
  useLayoutEffect(() => {
    const button = element.current;
    if (!loading || document.activeElement !== button) return;
    return () => {
      // The button is still disabled here.
      queueMicrotask(() => {
        if (document.activeElement === document.body || document.activeElement === button) button?.focus();
      });
    };
  }, [element, loading]);
}
