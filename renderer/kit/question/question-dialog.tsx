import { type FormEvent, type ReactNode, useId, useLayoutEffect, useRef } from "react";
import { DialogShell } from "../dialog/dialog-shell.tsx";
import { topDialogOverlay } from "../dialog/focus.ts";
import { joinClasses } from "../join-classes.ts";
import "./question-dialog.css";

interface QuestionDialogProps {
  title: ReactNode;
  modalLayer: "confirm" | "prompt" | "security";
  danger?: boolean;
  isUnasked?: boolean;
  onCancel(): void;
  /** For a question with fields: Enter in one of them and the submit button in the footer call it. */
  onSubmit?(): void;
  footer: ReactNode;
  children: ReactNode;
}

/** The frame of a question. It has no close button: its own buttons answer it, and so do Escape and Ctrl+W. */
export function QuestionDialog(props: QuestionDialogProps) {
  const { title, modalLayer, danger, isUnasked, onCancel, onSubmit, footer, children } = props;
  const titleId = useId();
  const contentId = useId();
  const root = useRef<HTMLElement>(null);
  useCancelKeys(root, onCancel);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <DialogShell
      title={title}
      titleId={titleId}
      contentId={contentId}
      modalLayer={modalLayer}
      isUnasked={isUnasked}
      showClose={false}
      onClose={onCancel}
      rootRef={root}
      formProps={onSubmit && { onSubmit: submit }}
      className={joinClasses("ui-question", danger && "is-danger")}
      footerClassName="ui-question__footer"
      footer={footer}
    >
      {children}
    </DialogShell>
  );
}

/** Handles the keys before the page does, and takes them only while this question is the topmost one. */
function useCancelKeys(root: { current: HTMLElement | null }, onCancel: () => void): void {
  // A layout effect, so that the keys work from the first frame that shows the question.
  useLayoutEffect(() => {
    const cancel = (event: KeyboardEvent) => {
      // An input method has its own use for Escape.
      if (event.isComposing || !topDialogOverlay()?.contains(root.current)) return;
      if (event.key !== "Escape" && !(event.ctrlKey && event.key.toLowerCase() === "w")) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (!event.repeat) onCancel();
    };
    window.addEventListener("keydown", cancel, true);
    return () => window.removeEventListener("keydown", cancel, true);
  }, [root, onCancel]);
}
