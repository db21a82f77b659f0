import type { ComponentProps } from "react";
import { Button, type ButtonProps } from "./button.tsx";
import { joinClasses } from "./join-classes.ts";
import "./workbench-controls.css";

/** A button for the toolbars of panels. */
export function WorkbenchButton({ size = "compact", className, ...button }: ButtonProps) {
  return <Button {...button} size={size} className={joinClasses("ui-workbench-button", className)} />;
}

/** An icon-only button for the toolbars of panels and for tab strips. */
export function WorkbenchIconButton({ iconOnly = true, ...button }: ButtonProps) {
  return <WorkbenchButton {...button} iconOnly={iconOnly} />;
}

/** The row that holds the controls of a panel. */
export function WorkbenchToolbar({ className, ...attributes }: ComponentProps<"div">) {
  return <div {...attributes} className={joinClasses("ui-workbench-toolbar", className)} />;
}

export function WorkbenchTabList({ className, role = "tablist", ...attributes }: ComponentProps<"div">) {
  return <div {...attributes} role={role} className={joinClasses("ui-workbench-tab-list", className)} />;
}
