import type { MouseEvent, ReactNode } from "react";
import { createPortal } from "react-dom";
import { joinClasses } from "../join-classes.ts";
import "./dialog.css";

export interface DialogOverlayProps {
  className?: string;
  /** Lifts the backdrop above ordinary dialogs and notices, for questions that cannot wait. */
  modalLayer?: string;
  /** The user pressed the bare backdrop. */
  onClose?(): void;
  children?: ReactNode;
}

function ignoreOverlayClose(): void {}

/**
 * A backdrop over the whole window. It is put at the end of the page, so that a question lies above the dialog that
 * asks it, whichever pane draws it and whether that pane is shown.
 */
export function DialogOverlay({ className, modalLayer, onClose = ignoreOverlayClose, children }: DialogOverlayProps) {
  const pressBackdrop = (event: MouseEvent<HTMLElement>) => {
    const overlay = event.currentTarget;
    const onScrollbar = event.clientX >= overlay.clientWidth || event.clientY >= overlay.clientHeight;
    if (event.target !== overlay || onScrollbar) return;
    // The focus stays with the dialog if it stays open.
    event.preventDefault();
    onClose();
  };
  return createPortal(
    <div
      role="none"
      className={joinClasses("dialog-overlay", className)}
      data-modal-layer={modalLayer}
      onMouseDown={pressBackdrop}
    >
      {children}
    </div>,
    document.body,
  );
}
