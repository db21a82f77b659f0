import type { ComponentProps, KeyboardEvent } from "react";
import { TextInput } from "./text-input.tsx";

interface NumberInputProps extends Omit<ComponentProps<typeof TextInput>, "type" | "value" | "onChange"> {
  /** As it was typed, which may be no number at all. */
  value: string;
  onChange(text: string): void;
  min: number;
  max: number;
  /** How far the arrow keys go. */
  step?: number;
}

/**
 * A field for a number. It keeps whatever is typed, so that a wrong text can be seen and put right, and changes
 * by the arrow keys only: a browser's own number field hides wrong texts from the page and turns with the mouse wheel.
 */
export function NumberInput({ value, onChange, min, max, step = 1, ...attributes }: NumberInputProps) {
  const number = /^\s*\d+(\.\d+)?\s*$/.test(value) ? Number(value) : undefined;

  const stepByKey = (event: KeyboardEvent<HTMLInputElement>) => {
    attributes.onKeyDown?.(event);
    const isUp = event.key === "ArrowUp";
    if (!isUp && event.key !== "ArrowDown") return;
    event.preventDefault();
    if (attributes.readOnly) return;
    // Along the steps that begin at the least value.
    const steps = withoutRoundingError(((number ?? min) - min) / step);
    const next = withoutRoundingError(min + (isUp ? Math.floor(steps) + 1 : Math.ceil(steps) - 1) * step);
    onChange(String(number === undefined ? min : Math.min(Math.max(next, min), max)));
  };

  return (
    <TextInput
      autoComplete="off"
      {...attributes}
      role="spinbutton"
      inputMode={Number.isInteger(step) ? "numeric" : "decimal"}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={number}
      value={value}
      onChange={(event) => onChange(event.target.value)}
      onKeyDown={stepByKey}
    />
  );
}

const withoutRoundingError = (number: number): number => Number(number.toFixed(6));
