/*
 * Wraps the shared context menu for use under toolbar buttons: callers measure the button with
 * `positionBelow` and pass the result in.
 */
import { type ReactNode, type UIEventHandler, useLayoutEffect, useRef } from "react";
import { ContextMenu, keepInsideWindow } from "../../kit/context-menu.tsx";

export interface Position {
  left: number;
  top: number;
}

export function positionBelow(button: Element): Position {
  const { left, bottom } = button.getBoundingClientRect();
  // Window coordinates with a gap of 4 pixels: a button ending at 40 gives a top of 44.
  return { left, top: bottom + 4 };
}

interface DropdownProps {
  position: Position;
  label: string;
  /** For a menu without controls that only the Tab key reaches. */
  closesOnTab?: boolean;
  onClose(): void;
  onScroll?: UIEventHandler<HTMLElement>;
  children: ReactNode;
}

/** A menu below a button of the toolbar. */
export function Dropdown({ position, label, closesOnTab, onClose, onScroll, children }: DropdownProps) {
  const menu = useRef<HTMLDivElement>(null);
  // Has no dependency list on purpose: rows may be added or removed while the menu is open, so it
  // is fitted again after each render, before painting.
  useLayoutEffect(() => {
    if (menu.current) keepInsideWindow(menu.current);
  });
  return (
    <ContextMenu
      ref={menu}
      className="file-dropdown"
      style={position}
      aria-label={label}
      onClose={onClose}
      onScroll={onScroll}
      onKeyDown={({ key }) => closesOnTab && key === "Tab" && onClose()}
    >
      {children}
    </ContextMenu>
  );
}
