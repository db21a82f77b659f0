import { type ComponentProps, type KeyboardEvent, type Ref, useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { placeInColumn } from "./arrow-keys.ts";
import { focusEntry, useBorrowedFocus } from "./borrowed-focus.ts";
import { joinClasses } from "./join-classes.ts";
import { mergeRefs } from "./merge-refs.ts";
import "./context-menu.css";

const ENABLED_ITEM = '[role="menuitem"]:enabled';
/** The least between a menu and the window's edges, in pixels. */
const WINDOW_MARGIN = 8;

interface ContextMenuProps extends ComponentProps<"div"> {
  onClose(): void;
  /** Whether the first item takes the focus when the menu appears. */
  autoFocus?: boolean;
  ref?: Ref<HTMLDivElement>;
}

/**
 * A menu at the place that the caller's style gives it. It closes by Escape, by a click elsewhere and when Tab leads
 * out of it; an item closes it by its own action.
 */
export function ContextMenu({
  className,
  onClose,
  autoFocus = true,
  onKeyDown,
  ref,
  children,
  ...attributes
}: ContextMenuProps) {
  const element = useRef<HTMLDivElement>(null);
  const holders = useMemo(() => mergeRefs(element, ref), [ref]);
  useBorrowedFocus(element, autoFocus ? focusFirstItem : undefined, onClose);
  useDismissal(element, onClose);
  // An entry may go while the menu stays, as a bookmark that was removed. Read before the entry has gone.
  const hadFocus = element.current?.contains(document.activeElement) ?? false;
  useLayoutEffect(() => {
    if (!hadFocus || document.activeElement !== document.body) return;
    element.current?.focus({ preventScroll: true });
    if (element.current) focusFirstItem(element.current);
  });

  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    onKeyDown?.(event);
    if (event.defaultPrevented) return;
    if (event.key === "Escape") {
      event.preventDefault();
      onClose();
    } else if (moveMenuFocus(event.currentTarget, event.key)) {
      event.preventDefault();
    }
  };

  return (
    <div
      {...attributes}
      ref={holders}
      role="menu"
      tabIndex={-1}
      className={joinClasses("ui-context-menu", className)}
      onKeyDown={handleKey}
    >
      {children}
    </div>
  );
}

/** An entry of a menu; with the class `tree-context-menu-item--danger` one that destroys something. */
export function ContextMenuItem({ className, type = "button", ...attributes }: ComponentProps<"button">) {
  return (
    <button {...attributes} type={type} role="menuitem" className={joinClasses("ui-context-menu__item", className)} />
  );
}

export function ContextMenuDivider() {
  return <hr className="ui-context-menu__divider" />;
}

/** Moves a menu that reaches beyond the window back inside. Call it once the menu is drawn. */
export function keepInsideWindow(menu: HTMLElement): void {
  const { left, top, width, height } = menu.getBoundingClientRect();
  const maxLeft = Math.max(WINDOW_MARGIN, window.innerWidth - width - WINDOW_MARGIN);
  const maxTop = Math.max(WINDOW_MARGIN, window.innerHeight - height - WINDOW_MARGIN);
  if (left > maxLeft) menu.style.left = `${maxLeft}px`;
  if (top > maxTop) menu.style.top = `${maxTop}px`;
}

/**
 * Moves the focus among the items shown, around the ends; false for keys that move nothing. A menu that belongs to an
 * item is gone through by itself.
 */
function moveMenuFocus(menu: HTMLElement, key: string): boolean {
  const focused = document.activeElement as HTMLElement;
  const innermost = menu.contains(focused) ? focused.closest('[role="menu"]') : menu;
  const items = [...menu.querySelectorAll<HTMLElement>(ENABLED_ITEM)].filter(
    (item) => item.closest('[role="menu"]') === innermost && item.checkVisibility(),
  );
  const target = items[placeInColumn(key, Math.max(0, items.indexOf(focused)), items.length) ?? -1];
  target?.focus();
  return target !== undefined;
}

const focusFirstItem = (menu: HTMLElement): void => focusEntry(menu.querySelector<HTMLElement>(ENABLED_ITEM));

function useDismissal(element: { current: HTMLElement | null }, onClose: () => void): void {
  const close = useRef(onClose);
  useEffect(() => {
    close.current = onClose;
  });

  useEffect(() => {
    // The event that opened the menu may still be bubbling, and must not close it.
    const openedAt = new Event("open").timeStamp;
    const closeOutside = (event: MouseEvent) => {
      if (event.timeStamp > openedAt && !element.current?.contains(event.target as Node)) close.current();
    };
    const closeByKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== "Escape" || event.defaultPrevented) return;
      event.preventDefault();
      close.current();
    };
    const closeAfterTab = ({ key }: globalThis.KeyboardEvent) => {
      if (key === "Tab" && !element.current?.contains(document.activeElement)) close.current();
    };
    document.addEventListener("click", closeOutside);
    document.addEventListener("keyup", closeAfterTab);
    document.addEventListener("keydown", closeByKey);
    return () => {
      document.removeEventListener("click", closeOutside);
      document.removeEventListener("keyup", closeAfterTab);
      document.removeEventListener("keydown", closeByKey);
    };
  }, [element]);
}
