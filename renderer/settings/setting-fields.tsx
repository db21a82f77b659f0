/*
 * Builds the labelled rows of the settings pages. One base row creates an id and gives it both to
 * the label and to the control, which it draws through a function child; the number, text and
 * choice rows each plug their own control into it.
 */
import { type ComponentProps, type ReactNode, useId } from "react";
import { Field } from "../kit/field.tsx";
import { Select, type SelectOption } from "../kit/select/select.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { NumericSettingInput, type NumericSettingInputProps } from "./numeric-setting-input.tsx";

type RowProps = Pick<ComponentProps<typeof Field>, "label" | "description" | "layout" | "span">;

interface SettingRowProps extends RowProps {
  /** Stands after the control: a unit, or buttons. */
  after?: ReactNode;
  /** Draws the control under the id that the label names. */
  children(id: string): ReactNode;
}

/**
 * Takes a function as its child because the id exists only once the row renders. A control that
 * ignores the id would leave its label pointing at nothing.
 */
export function SettingRow({ after, children, ...row }: SettingRowProps) {
  const id = useId();
  return (
    <Field {...row} htmlFor={id}>
      <div className="settings-row">
        {children(id)}
        {after}
      </div>
    </Field>
  );
}

/**
 * The id is left out of the props, so a caller cannot set one that differs from the label's.
 */
type NumberSettingProps = RowProps & Omit<NumericSettingInputProps, "id"> & { unit?: string };

export function NumberSetting({ label, description, layout, unit, ...input }: NumberSettingProps) {
  return (
    <SettingRow label={label} description={description} layout={layout} after={unit}>
      {(id) => <NumericSettingInput {...input} id={id} />}
    </SettingRow>
  );
}

/**
 * The input's own onChange is omitted because it takes an event, while this one takes the text; an
 * interface cannot extend a type with a conflicting member.
 */
interface TextSettingProps extends RowProps, Omit<ComponentProps<typeof TextInput>, keyof RowProps | "onChange"> {
  after?: ReactNode;
  onChange?(text: string): void;
}

/**
 * The order of the attributes matters: callers may override autoComplete and spellCheck, which
 * stand before the spread, but not the id and onChange, which stand after it.
 */
export function TextSetting({ label, description, layout, span, after, onChange, ...input }: TextSettingProps) {
  return (
    <SettingRow label={label} description={description} layout={layout} span={span} after={after}>
      {(id) => (
        <TextInput
          autoComplete="off"
          spellCheck={false}
          {...input}
          id={id}
          onChange={(event) => onChange?.(event.target.value)}
        />
      )}
    </SettingRow>
  );
}

interface ChoiceSettingProps<Value extends string> extends RowProps {
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange(value: Value): void;
}

/**
 * Value is inferred as a union of strings, so the value, the options and the callback must agree
 * on the same choices.
 */
export function ChoiceSetting<Value extends string>({ value, options, onChange, ...row }: ChoiceSettingProps<Value>) {
  return (
    <SettingRow {...row}>{(id) => <Select id={id} value={value} options={options} onChange={onChange} />}</SettingRow>
  );
}
