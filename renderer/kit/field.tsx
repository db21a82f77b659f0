import type { ComponentProps, CSSProperties, ReactNode } from "react";
import { joinClasses } from "./join-classes.ts";
import "./field.css";

interface FieldProps {
  label: ReactNode;
  /** The id of the control that the label names. */
  htmlFor?: string;
  description?: ReactNode;
  error?: ReactNode;
  /** Callers point the control's `aria-describedby` at this id. */
  errorId?: string;
  required?: boolean;
  layout?: "property" | "stacked";
  span?: 1 | 2;
  className?: string;
  children: ReactNode;
}

/** One labelled row of a form. */
export function Field({
  label,
  htmlFor,
  description,
  error,
  errorId,
  required = false,
  layout = "property",
  span = 1,
  className,
  children,
}: FieldProps) {
  return (
    <div className={joinClasses("ui-field", `ui-field--${layout}`, span === 2 && "ui-field--wide", className)}>
      <label className="ui-field__label" htmlFor={htmlFor}>
        {label}
        {required && (
          <span className="ui-field__required" aria-hidden="true">
            *
          </span>
        )}
      </label>
      <div className="ui-field__control">
        {children}
        {description && <div className="ui-field__description">{description}</div>}
        {error && (
          <div id={errorId} className="ui-field__error" role="alert">
            {error}
          </div>
        )}
      </div>
    </div>
  );
}

interface PropertyGridProps extends ComponentProps<"div"> {
  columns?: 1 | 2;
  /** A style length for the labels' column of every field inside. */
  labelWidth?: string;
  /** Makes the labels' column as wide as the longest label. */
  aligned?: boolean;
}

export function PropertyGrid({ columns = 2, labelWidth, aligned, className, style, ...attributes }: PropertyGridProps) {
  const ownStyle = labelWidth ? ({ ...style, "--ui-field-label-width": labelWidth } as CSSProperties) : style;
  return (
    <div
      {...attributes}
      style={ownStyle}
      className={joinClasses(
        "ui-property-grid",
        columns === 2 && "ui-property-grid--pairs",
        aligned && "ui-property-grid--aligned",
        className,
      )}
    />
  );
}

interface FormSectionProps {
  title?: ReactNode;
  description?: ReactNode;
  layout?: "stacked" | "inline";
  className?: string;
  children?: ReactNode;
}

export function FormSection({ title, description, layout = "stacked", className, children }: FormSectionProps) {
  return (
    <section className={joinClasses("ui-form-section", className)}>
      {(title || description) && (
        <header className={joinClasses("ui-form-section__header", `ui-form-section__header--${layout}`)}>
          {title && <h3 className="ui-form-section__title">{title}</h3>}
          {description && <p className="ui-form-section__description">{description}</p>}
        </header>
      )}
      {children}
    </section>
  );
}
