/*
 * Ties the rows of the connection form to the shared editor state. Text and secrets are handed to
 * the caller with each change, whereas a typed number stays in the editor store as a text draft
 * until its field loses the focus, and only then reaches the caller through onCommit. The rows
 * look up their problem by their own id, so a problem has to be reported under exactly the id that
 * the row was given.
 */
import { Keyboard } from "lucide-react";
import { type ComponentProps, type FocusEvent, type KeyboardEvent, useState } from "react";
import { Field } from "../../kit/field.tsx";
import { NumberInput } from "../../kit/number-input.tsx";
import { PasswordInput } from "../../kit/password-input.tsx";
import { TextInput } from "../../kit/text-input.tsx";
import { useText } from "../../texts/index.ts";
import type { Range } from "./draft.ts";
import { useEditor } from "./editor-store.ts";

/** What every labelled row of the form takes. */
export interface FieldProps {
  /** Of the control; problems are reported under it. */
  id: string;
  label: string;
  layout?: "property" | "stacked";
  span?: 1 | 2;
}

/** Ties a field and its control to the problem reported for it. */
export function useProblem(id: string) {
  // With no problem under this id the message is undefined, and the control then gets no ARIA
  // attributes at all.
  const message = useEditor().problems[id]?.message;
  // The field and the control's aria-describedby get the same id: for "jump-7-host" it is
  // "jump-7-host-error".
  const errorId = `${id}-error`;
  return {
    field: { error: message, errorId },
    control: message ? { invalid: true, "aria-invalid": true, "aria-describedby": errorId } : {},
  };
}

/** Selects all of a text that gets the focus, so that typing replaces it; not if the user was quicker. */
export function selectAllOnFocus({ currentTarget: control }: FocusEvent<HTMLInputElement | HTMLTextAreaElement>): void {
  // Kept to notice typing within the frame: if "22" has become "222" by then, selecting it would
  // let the next key wipe out what was typed.
  const text = control.value;
  // A mouse press may set the caret after the focus event, which would undo a selection made at
  // once.
  requestAnimationFrame(() => {
    if (document.activeElement === control && control.value === text) control.select();
  });
}

/**
 * The input's own onChange is left out because this one takes the text, not the event.
 */
interface TextFieldProps
  extends FieldProps,
    Omit<ComponentProps<typeof TextInput>, keyof FieldProps | "value" | "onChange"> {
  value: string;
  onChange(text: string): void;
}

/**
 * The order of the spreads matters: attributes come after the defaults, so a caller can replace
 * autoComplete or onFocus, but before the id, the value and the problem's attributes, which a
 * caller can't override.
 */
export function TextField({ id, label, layout, span, value, onChange, ...attributes }: TextFieldProps) {
  const { field, control } = useProblem(id);
  return (
    <Field label={label} htmlFor={id} layout={layout} span={span} {...field}>
      <TextInput
        autoComplete="off"
        spellCheck={false}
        onFocus={selectAllOnFocus}
        {...attributes}
        {...control}
        id={id}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}

interface NumberFieldProps extends FieldProps {
  value: number | undefined;
  /**
   * Lowest value first, then the highest.
   */
  range: Range;
  step?: number;
  placeholder?: string;
  disabled?: boolean;
  /** Takes a sound number once the user leaves the field. */
  onCommit(value: number): void;
}

/**
 * A draft wins over the value, and an emptied field stays empty because "" is a draft too. Whoever
 * sets the value from elsewhere must therefore drop the draft first, or the old text stays on
 * show. While disabled, the field hides its problem.
 */
export function NumberField(props: NumberFieldProps) {
  const { id, label, layout, span, value, range, onCommit, disabled, ...attributes } = props;
  const { numberDrafts, typeNumber, commitNumber } = useEditor();
  const { field, control } = useProblem(id);
  return (
    <Field label={label} htmlFor={id} layout={layout} span={span} {...(disabled ? {} : field)}>
      <NumberInput
        {...attributes}
        {...(disabled ? {} : control)}
        id={id}
        disabled={disabled}
        min={range[0]}
        max={range[1]}
        value={numberDrafts[id] ?? String(value ?? "")}
        onChange={(text) => typeNumber(id, text, value)}
        onFocus={selectAllOnFocus}
        onBlur={() => commitNumber(id, range, onCommit)}
      />
    </Field>
  );
}

interface SecretFieldProps extends FieldProps {
  value: string | undefined;
  placeholder?: string;
  /** Fields with the same key are shown as plain text, or hidden, together. */
  visibilityKey?: string;
  onChange(text: string): void;
}

export function SecretField(props: SecretFieldProps) {
  // Without a visibilityKey the secret is shown or hidden on its own.
  const { id, label, layout, span, value = "", placeholder, visibilityKey = id, onChange } = props;
  const t = useText();
  const { visibleSecrets, showSecret } = useEditor();
  const { field, control } = useProblem(id);
  const [hasCapsLock, setCapsLock] = useState(false);
  // Say Caps Lock is off on Linux and its key is pressed: the event still reports off, so the
  // opposite is set and the hint appears. Releasing that key changes nothing there.
  const watchCapsLock = (event: KeyboardEvent) => {
    const isOn = event.getModifierState("CapsLock");
    if (event.key !== "CapsLock" || window.zyravik.system.getPlatform() !== "linux") setCapsLock(isOn);
    // On Linux the events of the Caps Lock key itself report the state before the press.
    else if (event.type === "keydown" && !event.repeat) setCapsLock(!isOn);
  };
  const hint = hasCapsLock && (
    <span className="connection-dialog__caps-lock" role="status">
      <Keyboard aria-hidden="true" />
      {t("connectionDialog.capsLockOn")}
    </span>
  );
  return (
    <Field label={label} htmlFor={id} layout={layout} span={span} description={hint} {...field}>
      <PasswordInput
        {...control}
        id={id}
        autoComplete="new-password"
        maxLength={65_536}
        placeholder={placeholder}
        value={value}
        isVisible={visibleSecrets[visibilityKey] ?? false}
        onVisibilityChange={(isVisible) => showSecret(visibilityKey, isVisible)}
        onChange={(event) => onChange(event.target.value)}
        onFocus={selectAllOnFocus}
        onKeyDown={watchCapsLock}
        onKeyUp={watchCapsLock}
        onBlur={() => setCapsLock(false)}
      />
    </Field>
  );
}
