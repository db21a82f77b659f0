import { cloneElement, isValidElement, type ReactNode, useEffect, useRef, useState } from "react";
import { acquireTooltipFocusTracking, hasPointerMoved, shouldShowTooltipForFocus } from "./intent.ts";
import { TooltipBox } from "./tooltip-box.tsx";

const TOOLTIP_ID = "ui-active-tooltip";

/** How long the pointer or the keyboard rests on a control before it is explained. */
export const TOOLTIP_DELAY_MS = 420;

export interface TooltipProps {
  /** What to show; nothing is ever shown while it is empty. */
  content: ReactNode;
  shortcut?: string;
  delay?: number;
  nowrap?: boolean;
  /** The control explained, normally one element. */
  children: ReactNode;
}

/** Explains the control inside it. An element of any other kind gets the same by a `data-tooltip` attribute. */
export function Tooltip({ content, shortcut, delay = TOOLTIP_DELAY_MS, nowrap, children }: TooltipProps) {
  const [visible, setVisible] = useState(false);
  const anchor = useRef<HTMLSpanElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    const release = acquireTooltipFocusTracking();
    return () => {
      clearTimeout(timer.current);
      release();
    };
  }, []);

  // Typing hides the tooltip, which may cover the text.
  useEffect(() => {
    if (!visible) return;
    const hideForTyping = () => setVisible(false);
    document.addEventListener("keydown", hideForTyping, true);
    return () => document.removeEventListener("keydown", hideForTyping, true);
  }, [visible]);

  const show = () => {
    if (!content) return;
    clearTimeout(timer.current);
    timer.current = setTimeout(setVisible, delay, true);
  };
  const hide = () => {
    clearTimeout(timer.current);
    setVisible(false);
  };

  const shown = visible && Boolean(content);
  return (
    <span
      ref={anchor}
      role="none"
      className="ui-tooltip-anchor"
      onPointerEnter={(event) => hasPointerMoved(event) && show()}
      onPointerLeave={hide}
      onPointerDown={hide}
      onFocus={(event) => (shouldShowTooltipForFocus(event.target) ? show() : hide())}
      onBlur={hide}
    >
      {shown ? describe(children) : children}
      {shown && (
        <TooltipBox id={TOOLTIP_ID} anchor={anchor.current} nowrap={nowrap}>
          {content}
          {shortcut && <span className="ui-tooltip__shortcut">{shortcut}</span>}
        </TooltipBox>
      )}
    </span>
  );
}

/** Ties the control to its visible tooltip, beside whatever describes it anyway. */
function describe(control: ReactNode): ReactNode {
  if (!isValidElement<{ "aria-describedby"?: string }>(control)) return control;
  const own = control.props["aria-describedby"];
  return cloneElement(control, { "aria-describedby": own ? `${own} ${TOOLTIP_ID}` : TOOLTIP_ID });
}
