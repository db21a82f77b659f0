import type { ComponentProps } from "react";
import { joinClasses } from "./join-classes.ts";
import "./text-input.css";

interface TextControlLook {
  density?: "default" | "compact" | "comfortable";
  /** Draws the frame of an error. Callers set `aria-invalid` and `aria-describedby` themselves. */
  invalid?: boolean;
}

export function TextInput({ density, invalid, className, ...attributes }: ComponentProps<"input"> & TextControlLook) {
  return <input {...attributes} className={controlClassName({ density, invalid, className })} />;
}

/** A field of several lines; its height can be dragged. */
export function TextAreaInput({
  density,
  invalid,
  className,
  ...attributes
}: ComponentProps<"textarea"> & TextControlLook) {
  return (
    <textarea
      {...attributes}
      className={joinClasses(controlClassName({ density, invalid, className }), "ui-control--area")}
    />
  );
}

export function controlClassName({
  density = "default",
  invalid = false,
  className,
}: TextControlLook & { className?: string }): string {
  return joinClasses("ui-control", `ui-control--${density}`, invalid && "is-invalid", className);
}
