import { type ReactNode, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { joinClasses } from "../join-classes.ts";
import { getTooltipPosition } from "./placement.ts";
import "./tooltip.css";

interface TooltipBoxProps {
  id?: string;
  anchor: Element | null;
  nowrap?: boolean;
  children: ReactNode;
}

/** The box itself. It is measured out of sight and put in its place before the frame is painted, once per showing. */
export function TooltipBox({ id, anchor, nowrap = false, children }: TooltipBoxProps) {
  const box = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    if (!box.current || !anchor?.isConnected) return;
    const viewport = { width: window.innerWidth, height: window.innerHeight };
    const { left, top } = getTooltipPosition(
      anchor.getBoundingClientRect(),
      box.current.getBoundingClientRect(),
      viewport,
    );
    box.current.style.left = `${left}px`;
    box.current.style.top = `${top}px`;
  }, [anchor]);

  return createPortal(
    <div ref={box} id={id} role="tooltip" className={joinClasses("ui-tooltip", nowrap && "ui-tooltip--nowrap")}>
      {children}
    </div>,
    document.body,
  );
}
