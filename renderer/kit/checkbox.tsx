import { Check } from "lucide-react";
import type { ReactNode } from "react";
import "./checkbox.css";

interface CheckboxProps {
  checked: boolean;
  onChange(checked: boolean): void;
  label?: ReactNode;
  disabled?: boolean;
  /** Names a box without a label. */
  ariaLabel?: string;
}

/** For choosing among several things; a setting that is on or off gets a `Switch`. */
export function Checkbox({ checked, onChange, label, disabled, ariaLabel }: CheckboxProps) {
  return (
    <label className="ui-checkbox">
      <input
        type="checkbox"
        checked={checked}
        disabled={disabled}
        aria-label={ariaLabel}
        onChange={(event) => onChange(event.target.checked)}
      />
      <Check aria-hidden="true" />
      {label}
    </label>
  );
}
