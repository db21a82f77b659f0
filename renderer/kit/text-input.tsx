import { type ComponentProps, type FocusEvent, type FocusEventHandler, useRef } from "react";
import { joinClasses } from "./join-classes.ts";
import "./text-input.css";

interface TextControlLook {
  density?: "default" | "compact" | "comfortable";
  /** Draws the frame of an error. Callers set `aria-invalid` and `aria-describedby` themselves. */
  invalid?: boolean;
}

export function TextInput(props: ComponentProps<"input"> & TextControlLook) {
  const { density, invalid, className, onFocus, onBlur, ...attributes } = props;
  const focus = useFieldFocus(onFocus, onBlur);
  return <input {...attributes} {...focus} className={controlClassName({ density, invalid, className })} />;
}

/** A field of several lines; its height can be dragged. */
export function TextAreaInput(props: ComponentProps<"textarea"> & TextControlLook) {
  const { density, invalid, className, onFocus, onBlur, ...attributes } = props;
  const focus = useFieldFocus(onFocus, onBlur);
  return (
    <textarea
      {...attributes}
      {...focus}
      className={joinClasses(controlClassName({ density, invalid, className }), "ui-control--area")}
    />
  );
}

/**
 * When the user switches to another window and back, the browser reports that the field has lost and regained the
 * focus. Here that counts as neither leaving nor entering the field.
 */
function useFieldFocus<Field extends Element>(onFocus?: FocusEventHandler<Field>, onBlur?: FocusEventHandler<Field>) {
  const isWindowAway = useRef(false);
  return {
    onFocus(event: FocusEvent<Field>) {
      if (!isWindowAway.current) onFocus?.(event);
      isWindowAway.current = false;
    },
    onBlur(event: FocusEvent<Field>) {
      isWindowAway.current = document.activeElement === event.currentTarget;
      if (!isWindowAway.current) onBlur?.(event);
    },
  };
}

function controlClassName({
  density = "default",
  invalid = false,
  className,
}: TextControlLook & { className?: string }): string {
  return joinClasses("ui-control", `ui-control--${density}`, invalid && "is-invalid", className);
}
