import { X } from "lucide-react";
import type { ComponentProps, CSSProperties, FormEvent, KeyboardEvent, ReactNode, Ref } from "react";
import { useText } from "../../texts/index.ts";
import { Button } from "../button.tsx";
import { useImeCompositionGuard } from "../composition.ts";
import { joinClasses } from "../join-classes.ts";
import { DialogOverlay } from "./dialog-overlay.tsx";

interface DialogCloseButtonProps {
  onClick(): void;
  /** Also keeps Escape and the close shortcut from closing the dialog: they press this button. */
  disabled?: boolean;
}

function DialogCloseButton({ onClick, disabled = false }: DialogCloseButtonProps) {
  const t = useText();
  const name = t("toolbar.close");
  return (
    <Button
      iconOnly
      icon={<X aria-hidden="true" />}
      aria-label={name}
      tooltip={name}
      disabled={disabled}
      onClick={onClick}
      data-dialog-close="true"
    />
  );
}

export interface DialogShellProps {
  title: ReactNode;
  /** The id of the heading, when the heading names the dialog. */
  titleId?: string;
  /** Names a dialog whose title is more than text. */
  ariaLabel?: string;
  /** Drawn after the title. */
  titleMeta?: ReactNode;
  /** Controls at the right of the header, before the close button. */
  headerActions?: ReactNode;
  /** A row between the header and the rest. */
  subheader?: ReactNode;
  /** A list of sections to the left of the body. */
  sectionNav?: ReactNode;
  children?: ReactNode;
  /** Anything but `undefined` draws the footer. What carries the class `is-start` stands at its left end. */
  footer?: ReactNode;
  /** Drawn inside the dialog after everything else. */
  rootAccessory?: ReactNode;
  onClose(): void;
  closeDisabled?: boolean;
  showClose?: boolean;
  modalLayer?: string;
  isUnasked?: boolean;
  className?: string;
  overlayClassName?: string;
  headerClassName?: string;
  contentClassName?: string;
  /** The id of the body, when its text is to be read out with the title. */
  contentId?: string;
  footerClassName?: string;
  sectionLayoutClassName?: string;
  style?: CSSProperties;
  rootRef?: Ref<HTMLElement>;
  rootProps?: ComponentProps<"section">;
  /** Makes the dialog a form, so that Enter in a field submits it. */
  formProps?: ComponentProps<"form">;
}

/** The frame of every modal dialog. */
export function DialogShell(props: DialogShellProps) {
  const { title, titleId, ariaLabel, formProps, rootProps, rootRef, onClose } = props;
  const { isComposing, ...composition } = useImeCompositionGuard();
  const root = {
    className: joinClasses("dialog", "ui-dialog-shell", props.className),
    style: props.style,
    role: "dialog",
    "aria-modal": true,
    "aria-labelledby": titleId,
    "aria-label": titleId ? undefined : (ariaLabel ?? (typeof title === "string" ? title : undefined)),
    "aria-describedby": props.contentId,
  } as const;
  const content = (
    <>
      <DialogHeader {...props} />
      {props.subheader}
      <DialogMain {...props} />
      {props.rootAccessory}
    </>
  );

  // React also passes on the submit events of dialogs that this one has opened.
  const submit = (event: FormEvent<HTMLFormElement>) => {
    if (event.target === event.currentTarget) formProps?.onSubmit?.(event as never);
  };
  const handleKey = (event: KeyboardEvent<HTMLFormElement>) => {
    // The Enter that ends a composition would submit the form.
    if (event.key === "Enter" && isComposing(event)) event.preventDefault();
    else formProps?.onKeyDown?.(event);
  };

  return (
    <DialogOverlay
      className={props.overlayClassName}
      modalLayer={props.modalLayer}
      isUnasked={props.isUnasked}
      onClose={onClose}
    >
      {formProps ? (
        <form
          {...formProps}
          {...composition}
          {...root}
          ref={rootRef as Ref<HTMLFormElement>}
          onSubmit={submit}
          onKeyDown={handleKey}
        >
          {content}
        </form>
      ) : (
        <section {...rootProps} {...root} ref={rootRef}>
          {content}
        </section>
      )}
    </DialogOverlay>
  );
}

function DialogHeader(props: DialogShellProps) {
  const { title, titleId, titleMeta, headerActions, headerClassName, showClose = true, closeDisabled, onClose } = props;
  return (
    <header className={joinClasses("dialog-header", headerClassName)}>
      <div className="ui-dialog-shell__title">
        <h2 id={titleId} className="dialog-title">
          {typeof title === "string" ? <span className="dialog-title__text">{title}</span> : title}
        </h2>
        {titleMeta}
      </div>
      <div className="ui-dialog-shell__actions">
        {headerActions}
        {showClose && <DialogCloseButton onClick={onClose} disabled={closeDisabled} />}
      </div>
    </header>
  );
}

function DialogMain({ children, footer, sectionNav, ...names }: DialogShellProps) {
  const main = (
    <>
      <div id={names.contentId} className={joinClasses("ui-dialog-shell__body", names.contentClassName)}>
        {children}
      </div>
      {footer !== undefined && (
        <footer className={joinClasses("ui-dialog-shell__footer", names.footerClassName)}>{footer}</footer>
      )}
    </>
  );
  if (!sectionNav) return main;
  return (
    <div className={joinClasses("ui-dialog-shell__sections", names.sectionLayoutClassName)}>
      {sectionNav}
      <div className="ui-dialog-shell__main">{main}</div>
    </div>
  );
}
