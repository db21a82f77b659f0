/*
 * Draws an on/off control over a native checkbox whose state the caller holds, so a click only
 * reports the wanted state and `checked` has to come back changed.
 */
import type { ReactNode } from "react";
import { Tooltip } from "./tooltip/tooltip.tsx";
import "./switch.css";

interface SwitchProps {
  checked: boolean;
  onChange(checked: boolean): void;
  label?: ReactNode;
  tooltip?: string;
  id?: string;
  disabled?: boolean;
  /** Names a switch without a label. */
  ariaLabel?: string;
}

export function Switch({ checked, onChange, label, tooltip, id, disabled, ariaLabel }: SwitchProps) {
  // The label element encloses the input, so a click on the track or the text switches it without
  // an `id`.
  const control = (
    <label className="ui-switch">
      <input
        id={id}
        type="checkbox"
        className="ui-switch__input"
        checked={checked}
        disabled={disabled}
        aria-label={ariaLabel}
        onChange={(event) => onChange(event.target.checked)}
      />
      <span className="ui-switch__track" aria-hidden="true" />
      {label !== undefined && label !== null && <span className="ui-switch__label">{label}</span>}
    </label>
  );
  return tooltip ? <Tooltip content={tooltip}>{control}</Tooltip> : control;
}
