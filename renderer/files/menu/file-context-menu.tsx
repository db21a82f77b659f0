/*
 * Shows the context menu that the menu store holds, if it belongs to the given session, in a
 * portal on the document body. The rows are computed on each render from the stored menu, the
 * current path and the clipboard, then the box is moved to fit into the window. Choosing a row
 * closes the menu and starts its action.
 */
import { useEffect, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { ContextMenu, ContextMenuDivider, ContextMenuItem } from "../../kit/context-menu.tsx";
import { useCurrentPath } from "../../remote-fs/active-session.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { clipboardOf } from "../operations/file-clipboard.ts";
import { DIVIDER, type MenuItem, menuRows } from "./menu-rows.ts";
import { closeContextMenu, type SftpContextMenuState, useMenuStore } from "./menu-store.ts";
import "./file-context-menu.css";

const WINDOW_MARGIN = 8;
const STATUSBAR_RESERVE = 30;

/** Draws the open menu of a session's files. It ends with the panel. */
export function FileContextMenu({ sessionId }: { sessionId: string }) {
  const menu = useMenuStore((state) => state.contextMenu);
  // The effect does nothing but return its cleanup, so the store is emptied on unmount.
  useEffect(() => closeContextMenu, []);
  if (menu?.sessionId !== sessionId) return null;
  // A menu that replaces another is a new one: it takes the focus, and gives it back to its own entry.
  return createPortal(<PlacedMenu key={`${menu.x},${menu.y}`} menu={menu} />, document.body);
}

function PlacedMenu({ menu }: { menu: SftpContextMenuState }) {
  const t = useText();
  const element = useRef<HTMLDivElement>(null);
  const currentPath = useCurrentPath(menu.sessionId);
  const clipboardCount = useSftpStore((state) => clipboardOf(state, menu.sessionId).length);

  // Without a dependency list this runs after each render, as other rows or texts change the size.
  // A layout effect measures and moves the box before it is painted.
  useLayoutEffect(() => {
    if (!element.current) return;
    const { style, offsetWidth, offsetHeight } = element.current;
    // In a window 1000 wide, a menu 200 wide that was asked for at 900 lands at 1000 - 8 - 200 =
    // 792. The outer maximum wins if the menu does not fit at all, so its beginning stays in view.
    style.left = `${Math.max(WINDOW_MARGIN, Math.min(menu.x, innerWidth - WINDOW_MARGIN - offsetWidth))}px`;
    style.top = `${Math.max(WINDOW_MARGIN, Math.min(menu.y, innerHeight - STATUSBAR_RESERVE - offsetHeight))}px`;
  });

  return (
    <ContextMenu
      ref={element}
      className="file-menu"
      onClose={closeContextMenu}
      onContextMenu={(event) => event.preventDefault()}
    >
      {menuRows({ ...menu, currentPath, clipboardCount }, t).map((row, index) =>
        // biome-ignore lint/suspicious/noArrayIndexKey: a divider has nothing but its place
        row === DIVIDER ? <ContextMenuDivider key={index} /> : <Item key={row.label} {...row} />,
      )}
    </ContextMenu>
  );
}

function Item({ label, shortcut, title, danger, run }: MenuItem) {
  const choose = () => {
    // Closing comes first, so that it cannot close a menu that the action itself opens.
    closeContextMenu();
    void run();
  };
  return (
    <ContextMenuItem className={danger ? "tree-context-menu-item--danger" : undefined} title={title} onClick={choose}>
      <span className="file-menu__label">{label}</span>
      {shortcut && <span className="file-menu__shortcut">{shortcut}</span>}
    </ContextMenuItem>
  );
}
