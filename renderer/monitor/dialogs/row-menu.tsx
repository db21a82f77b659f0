/*
 * Shows a table row's context menu at a given point and supplies the attributes that let the row
 * open it by mouse or keyboard. No open state is kept here: the row's handlers pass a point in
 * window coordinates to the owner's openMenu, and RowMenu takes such a point as `at`.
 */
import type { KeyboardEvent, MouseEvent } from "react";
import { ContextMenu, ContextMenuDivider, ContextMenuItem } from "../../kit/context-menu.tsx";

/** The largest size of a menu: it opens at least this far from the window's right and bottom edges. */
const MENU_ROOM_PX = { width: 200, height: 260 };
const KEYBOARD_MENU_OFFSET_PX = 160;

export interface MenuPoint {
  x: number;
  y: number;
}

export interface RowMenuItem {
  text: string;
  run(): void;
  isDangerous?: boolean;
  isDisabled?: boolean;
}

interface RowMenuProps {
  at: MenuPoint;
  /** Dividers stand between the groups. */
  groups: readonly (readonly RowMenuItem[])[];
  onChosen(): void;
  onDismiss(): void;
}

export function RowMenu({ at, groups, onChosen, onDismiss }: RowMenuProps) {
  // Near the right edge the menu moves left instead of being cut off: in a window 1000 wide, a
  // click at x 950 gives left 800.
  const left = Math.min(at.x, window.innerWidth - MENU_ROOM_PX.width);
  const top = Math.min(at.y, window.innerHeight - MENU_ROOM_PX.height);
  return (
    <ContextMenu style={{ left, top }} onClose={onDismiss} onContextMenu={(event) => event.preventDefault()}>
      {groups.flatMap((items, place) => [
        place > 0 && <ContextMenuDivider key={`before ${items[0]?.text}`} />,
        ...items.map(({ text, run, isDangerous, isDisabled }) => (
          <ContextMenuItem
            key={text}
            disabled={isDisabled}
            className={isDangerous ? "tree-context-menu-item--danger" : undefined}
            onClick={() => {
              // The owner hears of the choice before the action starts, so it is told even when
              // run() throws.
              onChosen();
              run();
            }}
          >
            {text}
          </ContextMenuItem>
        )),
      ])}
    </ContextMenu>
  );
}

/** The attributes of a row that opens its menu by the right button, the menu key and Shift+F10. */
export function menuRowAttributes(openMenu: (at: MenuPoint) => void, onEnter?: () => void) {
  return {
    tabIndex: 0,
    onContextMenu(event: MouseEvent) {
      event.preventDefault();
      openMenu({ x: event.clientX, y: event.clientY });
    },
    onKeyDown(event: KeyboardEvent) {
      // Keys that bubble up from a control inside the row are left to that control; otherwise
      // Enter on a button there would also call onEnter.
      if (event.target !== event.currentTarget) return;
      if (event.key === "ContextMenu" || (event.key === "F10" && event.shiftKey)) {
        event.preventDefault();
        const { left, width, bottom } = event.currentTarget.getBoundingClientRect();
        // A key press has no pointer position, so the row's lower edge serves: a row at left 20
        // gives x 180 when 900 wide, but 120 when 100 wide.
        openMenu({ x: left + Math.min(width, KEYBOARD_MENU_OFFSET_PX), y: bottom });
      } else if (event.key === "Enter" && onEnter) {
        event.preventDefault();
        onEnter();
      }
    },
  };
}
