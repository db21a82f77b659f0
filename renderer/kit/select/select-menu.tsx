import { Check } from "lucide-react";
import {
  type FocusEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { placeInColumn } from "../arrow-keys.ts";
import { useBorrowedFocus } from "../borrowed-focus.ts";
import { joinClasses } from "../join-classes.ts";
import { type MenuPlacement, placeSelectMenu } from "./placement.ts";
import type { SelectOption } from "./select.tsx";
import { isTypeAheadKey } from "./type-ahead.ts";

/** The heights of `--row-option` and `--row-option-compact`, for the room that a list will need. */
const OPTION_HEIGHT = 32;
const COMPACT_OPTION_HEIGHT = 28;

/** The option that takes the focus as soon as the list is there. A new object moves the place again. */
export interface SelectPlace {
  readonly value: string;
}

interface SelectMenuProps {
  id: string;
  /** The select that the list belongs to. */
  root: RefObject<HTMLElement | null>;
  value: string;
  options: readonly SelectOption[];
  place: SelectPlace | null;
  compact: boolean;
  align: "start" | "end";
  ariaLabel?: string;
  ariaLabelledBy?: string;
  onChoose(value: string): void;
  onType(character: string): void;
  onClose(): void;
}

/**
 * The open list. In a dialog it is put on that dialog's backdrop, and so lies above the dialog and within the reach of
 * its Tab key.
 */
export function SelectMenu(props: SelectMenuProps) {
  const { root, options, place, compact, align, onClose } = props;
  const menu = useRef<HTMLDivElement>(null);
  const placement = usePlacement(root, options.length, compact ? COMPACT_OPTION_HEIGHT : OPTION_HEIGHT, align);
  useClosing(root, menu, onClose);
  useBorrowedFocus(menu);

  const isPlaced = placement !== null;
  useEffect(() => {
    if (isPlaced && place) focusOption(menu.current, place.value);
  }, [isPlaced, place]);

  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    // The key then moves on from where the focus returns to.
    if (event.key === "Tab") onClose();
    else if (moveFocus(event.currentTarget, event.key)) event.preventDefault();
    else if (isTypeAheadKey(event)) props.onType(event.key);
  };
  const handleBlur = ({ relatedTarget }: FocusEvent) => {
    if (!isInside(relatedTarget, root, menu)) onClose();
  };

  if (!placement) return null;
  return createPortal(
    <div
      ref={menu}
      id={props.id}
      role="listbox"
      data-takes="letters"
      tabIndex={-1}
      aria-label={props.ariaLabel}
      aria-labelledby={props.ariaLabelledBy}
      className={joinClasses("ui-select-menu", compact && "ui-select-menu--compact")}
      style={placement}
      onKeyDown={handleKey}
      onBlur={handleBlur}
    >
      {options.map((option) => (
        <Option key={option.value} option={option} selected={option.value === props.value} onChoose={props.onChoose} />
      ))}
    </div>,
    root.current?.closest(".dialog-overlay") ?? document.body,
  );
}

interface OptionProps {
  option: SelectOption;
  selected: boolean;
  onChoose(value: string): void;
}

function Option({ option, selected, onChoose }: OptionProps) {
  return (
    <button
      type="button"
      role="option"
      data-value={option.value}
      aria-selected={selected}
      disabled={option.disabled}
      tabIndex={selected ? 0 : -1}
      className="ui-select-menu__option"
      onClick={() => onChoose(option.value)}
    >
      <span className="ui-select-menu__label" data-tooltip-overflow>
        {option.label}
      </span>
      {selected && <Check className="ui-select-menu__check" aria-hidden="true" />}
    </button>
  );
}

/** Where the list belongs, followed through every resize and scroll. */
function usePlacement(
  root: RefObject<HTMLElement | null>,
  optionCount: number,
  optionHeight: number,
  align: "start" | "end",
) {
  const [placement, setPlacement] = useState<MenuPlacement | null>(null);
  useLayoutEffect(() => {
    const place = () => {
      if (!root.current) return;
      const viewport = { width: window.innerWidth, height: window.innerHeight };
      const trigger = root.current.getBoundingClientRect();
      setPlacement(placeSelectMenu({ trigger, viewport, optionCount, optionHeight, align }));
    };
    const placeAfterScroll = (event: Event) => {
      if (!(event.target as Element).closest?.(".ui-select-menu")) place();
    };
    place();
    window.addEventListener("resize", place);
    window.addEventListener("scroll", placeAfterScroll, true);
    return () => {
      window.removeEventListener("resize", place);
      window.removeEventListener("scroll", placeAfterScroll, true);
    };
  }, [root, optionCount, optionHeight, align]);
  return placement;
}

/** Closes the list by a press elsewhere and by Escape, which then closes nothing else. */
function useClosing(
  root: RefObject<HTMLElement | null>,
  menu: RefObject<HTMLElement | null>,
  onClose: () => void,
): void {
  const close = useRef(onClose);
  useEffect(() => {
    close.current = onClose;
  });
  useEffect(() => {
    const closeByPress = (event: MouseEvent) => {
      if (!isInside(event.target, root, menu)) close.current();
    };
    const closeByKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      close.current();
    };
    document.addEventListener("mousedown", closeByPress, true);
    document.addEventListener("keydown", closeByKey);
    return () => {
      document.removeEventListener("mousedown", closeByPress, true);
      document.removeEventListener("keydown", closeByKey);
    };
  }, [root, menu]);
}

function isInside(target: EventTarget | null, ...areas: RefObject<HTMLElement | null>[]): boolean {
  return target instanceof Node && areas.some((area) => area.current?.contains(target));
}

function focusOption(menu: HTMLElement | null, value: string): void {
  menu?.querySelector<HTMLElement>(`[data-value="${CSS.escape(value)}"]:enabled`)?.focus();
}

/** Moves the focus among the enabled options, around the ends; false for keys that move nothing. */
function moveFocus(menu: HTMLElement, key: string): boolean {
  const options = [...menu.querySelectorAll<HTMLElement>('[role="option"]:enabled')];
  const current = Math.max(0, options.indexOf(document.activeElement as HTMLElement));
  const target = options[placeInColumn(key, current, options.length) ?? -1];
  if (!target) return false;
  for (const option of options) option.tabIndex = option === target ? 0 : -1;
  target.focus();
  return true;
}
