import { type ReactNode, useLayoutEffect, useRef } from "react";
import { ContextMenu, keepInsideWindow } from "../../kit/context-menu.tsx";

export interface Position {
  left: number;
  top: number;
}

export function positionBelow(button: Element): Position {
  const { left, bottom } = button.getBoundingClientRect();
  return { left, top: bottom + 4 };
}

/** A menu below a button of the toolbar. */
export function Dropdown(props: { position: Position; label: string; onClose(): void; children: ReactNode }) {
  const { position, label, onClose, children } = props;
  const menu = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (menu.current) keepInsideWindow(menu.current);
  });
  return (
    <ContextMenu ref={menu} className="file-dropdown" style={position} aria-label={label} onClose={onClose}>
      {children}
    </ContextMenu>
  );
}
