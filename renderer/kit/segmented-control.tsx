import type { ReactNode } from "react";
import { joinClasses } from "./join-classes.ts";
import { Tooltip } from "./tooltip/tooltip.tsx";
import "./segmented-control.css";

export interface SegmentedOption<Value extends string> {
  value: Value;
  label: ReactNode;
  tooltip?: string;
  disabled?: boolean;
}

interface SegmentedControlProps<Value extends string> {
  /** The chosen option; a value of none of them leaves all unselected. */
  value: Value | null;
  options: readonly SegmentedOption<Value>[];
  /** Called for every click, also on the option already chosen. */
  onChange(value: Value): void;
  label: string;
  compact?: boolean;
  disabled?: boolean;
  className?: string;
}

export function SegmentedControl<Value extends string>(props: SegmentedControlProps<Value>) {
  const { value, options, onChange, label, compact = false, disabled, className } = props;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is laid out by rules of its own
    <div role="group" aria-label={label} className={joinClasses("ui-segmented", compact && "is-compact", className)}>
      {options.map((option) => {
        const button = (
          <button
            key={option.value}
            type="button"
            aria-pressed={option.value === value}
            disabled={disabled || option.disabled}
            className="ui-segmented__option"
            onClick={() => onChange(option.value)}
          >
            {option.label}
          </button>
        );
        if (!option.tooltip) return button;
        return (
          <Tooltip key={option.value} content={option.tooltip}>
            {button}
          </Tooltip>
        );
      })}
    </div>
  );
}
