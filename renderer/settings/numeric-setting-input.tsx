/*
 * Backs a number box with two values: the text being typed, local to the component, and the number
 * that the parent holds. While nothing is typed the box follows the parent's value. Typing passes
 * a number up only if it needs no clamping; leaving drops the text, so the box shows the parent's
 * value again.
 */
import { useState } from "react";
import { NumberInput } from "../kit/number-input.tsx";
import { clampSettingNumber, readSettingNumber } from "./setting-number.ts";

export interface NumericSettingInputProps {
  id: string;
  value: number;
  min: number;
  max: number;
  step?: number;
  integer?: boolean;
  onValueChange(value: number): void;
}

/** Applies an allowed number while it is typed, marks any other text, and clamps that when the user leaves the box. */
export function NumericSettingInput({
  value,
  integer = false,
  onValueChange,
  ...attributes
}: NumericSettingInputProps) {
  const { min, max } = attributes;
  const [typed, setTyped] = useState<string>();
  const text = typed ?? String(value);

  const allowedNumber = (candidate: string) => {
    const number = readSettingNumber(candidate);
    // Clamping must leave it unchanged, so with a max of 72 the text 100 is refused.
    return number === clampSettingNumber(candidate, value, min, max, integer) ? number : undefined;
  };
  const isInvalid = text.trim() !== "" && allowedNumber(text) === undefined;

  const type = (next: string) => {
    setTyped(next);
    const number = allowedNumber(next);
    if (number !== undefined) onValueChange(number);
  };
  const leave = () => {
    setTyped(undefined);
    // Still the text of this render: the setTyped above takes effect on the next one.
    const clamped = clampSettingNumber(text, value, min, max, integer);
    if (clamped !== value) onValueChange(clamped);
  };

  return (
    <NumberInput
      {...attributes}
      value={text}
      invalid={isInvalid}
      aria-invalid={isInvalid || undefined}
      onChange={type}
      onBlur={leave}
    />
  );
}
