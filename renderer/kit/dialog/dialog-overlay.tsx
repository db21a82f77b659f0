import type { MouseEvent, ReactNode } from "react";
import { createPortal } from "react-dom";
import { joinClasses } from "../join-classes.ts";
import "./dialog.css";

export interface DialogOverlayProps {
  className?: string;
  /** Lifts the backdrop above ordinary dialogs and notices, for questions that cannot wait. */
  modalLayer?: string;
  /** The dialog comes up by itself: it waits until the user has seen it, and no key that he types answers it. */
  isUnasked?: boolean;
  /** The user pressed the bare backdrop. */
  onClose?(): void;
  children?: ReactNode;
}

function ignoreOverlayClose(): void {}

/**
 * A backdrop over the whole window. It is put at the end of the page, so that a question lies above the dialog that
 * asks it, whichever pane draws it and whether that pane is shown.
 *
 * It does not use the browser's modal `<dialog>`. That makes everything outside the dialog unusable, including the
 * buttons of notices, and takes the focus at once, even while the user is typing elsewhere.
 */
export function DialogOverlay(props: DialogOverlayProps) {
  const { className, modalLayer, isUnasked, onClose = ignoreOverlayClose, children } = props;
  const pressBackdrop = (event: MouseEvent<HTMLElement>) => {
    const overlay = event.currentTarget;
    const onScrollbar = event.clientX >= overlay.clientWidth || event.clientY >= overlay.clientHeight;
    if (event.target !== overlay || onScrollbar) return;
    // Keeps the focus in the dialog, which may stay open.
    event.preventDefault();
    if (!overlay.matches("[data-unseen]")) onClose();
  };
  return createPortal(
    <div
      role="none"
      className={joinClasses("dialog-overlay", className)}
      data-modal-layer={modalLayer}
      data-unasked={isUnasked || undefined}
      data-unseen={isUnasked || undefined}
      onMouseDown={pressBackdrop}
    >
      {children}
    </div>,
    document.body,
  );
}
