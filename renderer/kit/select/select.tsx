import { ChevronDown } from "lucide-react";
import { type KeyboardEvent, useId, useRef, useState } from "react";
import { joinClasses } from "../join-classes.ts";
import { SelectMenu, type SelectPlace } from "./select-menu.tsx";
import { isTypeAheadKey, TypeAhead } from "./type-ahead.ts";
import "./select.css";

export interface SelectOption<Value extends string = string> {
  /** Unique within the list. */
  value: Value;
  label: string;
  disabled?: boolean;
}

export interface SelectProps<Value extends string = string> {
  /** Given to the button that opens the list, for a label. */
  id?: string;
  value: Value;
  options: readonly SelectOption<Value>[];
  onChange(value: Value): void;
  ariaLabel?: string;
  ariaDescribedBy?: string;
  className?: string;
  /** "inline" has neither frame nor background, for use inside a line of text. */
  density?: "default" | "compact" | "inline";
  disabled?: boolean;
  invalid?: boolean;
  /** Keeps the tooltips of surrounding elements from showing over the select. */
  tooltipBoundary?: boolean;
  menuAlign?: "start" | "end";
}

/** Chooses one of a list. A value that no option has shows the first enabled option and reports nothing. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { id, value, options, onChange, ariaLabel, density = "default", disabled = false, invalid = false } = props;
  const [open, setOpen] = useState(false);
  const root = useRef<HTMLSpanElement>(null);
  const [typeAhead] = useState(() => new TypeAhead());
  const [place, setPlace] = useState<SelectPlace | null>(null);
  const menuId = useId();
  const valueId = useId();

  const firstEnabled = options.find((option) => !option.disabled);
  const shown = options.find((option) => option.value === value) ?? firstEnabled;

  const openMenu = (at = shown?.disabled ? firstEnabled : shown) => {
    setPlace(at ? { value: at.value } : null);
    setOpen(true);
  };
  const closeMenu = () => setOpen(false);
  const choose = (chosen: string) => {
    onChange(chosen as Value);
    closeMenu();
  };
  const type = (character: string) => {
    const match = typeAhead.find(character, options) as SelectOption<Value> | undefined;
    if (!match) return;
    onChange(match.value);
    openMenu(match);
  };

  const handleTriggerKey = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey) return; // a shortcut of what lies around it
    const opens = ["ArrowDown", "ArrowUp", "Enter", " "].includes(event.key);
    if (!opens && !isTypeAheadKey(event)) return;
    event.preventDefault();
    if (opens) {
      event.stopPropagation();
      openMenu();
    } else {
      type(event.key);
    }
  };

  return (
    <span
      ref={root}
      className={joinClasses("ui-select", `ui-select--${density}`, props.className)}
      data-tooltip-boundary={props.tooltipBoundary || undefined}
    >
      <button
        id={id}
        type="button"
        className="ui-select__trigger"
        aria-haspopup="listbox"
        data-takes="letters"
        aria-expanded={open}
        aria-controls={open ? menuId : undefined}
        aria-label={ariaLabel}
        // The name hides the button's own text, which says what is chosen.
        aria-describedby={props.ariaDescribedBy ? `${valueId} ${props.ariaDescribedBy}` : valueId}
        aria-invalid={invalid || undefined}
        disabled={disabled}
        onClick={() => (open ? closeMenu() : openMenu())}
        onKeyDown={handleTriggerKey}
      >
        <span id={valueId} className="ui-select__value" data-tooltip-overflow>
          {shown?.label}
        </span>
        <ChevronDown aria-hidden="true" />
      </button>
      {open && (
        <SelectMenu
          id={menuId}
          root={root}
          value={value}
          options={options}
          place={place}
          compact={density === "compact"}
          align={props.menuAlign ?? "start"}
          ariaLabel={ariaLabel}
          ariaLabelledBy={ariaLabel ? undefined : id}
          onChoose={choose}
          onType={type}
          onClose={closeMenu}
        />
      )}
    </span>
  );
}
