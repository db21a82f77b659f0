/*
 * Offers the folders, and the top level, as places to move one connection to, in a menu that opens
 * beside its entry. The submenu exists only while the pointer or the focus is within the wrapping
 * element. It measures and places itself before it is painted. Choosing a place closes the menus
 * through onClose and hands the move to applyMove.
 */
import { ChevronRight, Folder } from "lucide-react";
import { type CSSProperties, type KeyboardEvent, useLayoutEffect, useRef, useState } from "react";
import { ContextMenuItem, keepInsideWindow } from "../../kit/context-menu.tsx";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useText } from "../../texts/index.ts";
import { applyMove } from "./tree-actions.ts";
import { collectNodesInDisplayOrder, getConnectionFolderDepth } from "./tree-order.ts";

interface MoveToMenuProps {
  connectionId: string;
  onClose(): void;
}

/** An entry with a menu of its own, which offers every folder to move a connection to. */
export function MoveToMenu({ connectionId, onClose }: MoveToMenuProps) {
  const t = useText();
  const entry = useRef<HTMLButtonElement>(null);
  const [isShown, setShown] = useState(false);

  // The entry has the focus when its keys arrive, and onFocus has shown the folders by then, so
  // there is an item to go to. Left leads back from a folder to the entry.
  const handleKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const isOnEntry = event.target === entry.current;
    if (isOnEntry && ["ArrowRight", "Enter", " "].includes(event.key)) {
      // With :scope, the menu has to lie inside this element. Otherwise a menu around it would
      // satisfy the selector as well, and the entry itself could be the first match.
      event.currentTarget.querySelector<HTMLElement>(':scope [role="menu"] [role="menuitem"]')?.focus();
    } else if (event.key === "ArrowLeft" && !isOnEntry) {
      entry.current?.focus();
    } else return;
    // Reached only for the keys handled above. It also keeps Enter and Space from clicking the
    // entry.
    event.preventDefault();
  };

  return (
    <div
      role="none"
      className="move-to"
      onPointerEnter={() => setShown(true)}
      onPointerLeave={(event) => setShown(event.currentTarget.contains(document.activeElement))}
      onFocus={() => setShown(true)}
      onBlur={(event) => {
        // Focus that moves between the entry and its folders stays inside, so the menu remains.
        if (!event.currentTarget.contains(event.relatedTarget)) setShown(false);
      }}
      onKeyDown={handleKey}
    >
      <ContextMenuItem ref={entry} aria-haspopup="menu" aria-expanded={isShown}>
        {t("connectionTree.moveTo")}
        <ChevronRight className="move-to__arrow" aria-hidden="true" />
      </ContextMenuItem>
      {isShown && <Folders connectionId={connectionId} onClose={onClose} />}
    </div>
  );
}

function Folders({ connectionId, onClose }: MoveToMenuProps) {
  const t = useText();
  const menu = useRef<HTMLDivElement>(null);
  // Read without a subscription: a change in the store does not by itself redraw an open menu.
  const { connections, folders } = useConnectionStore.getState();
  const listed = collectNodesInDisplayOrder({ connections, folders }).flatMap(({ kind, value }) =>
    kind === "folder" ? value : [],
  );
  // The menu goes to the left when the right side is too narrow. With an entry from 260 to 460, a
  // menu 180 wide and a window of 600, 460 + 180 is too much, so it starts at 260 - 180 = 80.
  useLayoutEffect(() => {
    const element = menu.current;
    const entry = element?.parentElement?.getBoundingClientRect();
    if (!element || !entry) return;
    const { width } = element.getBoundingClientRect();
    const fitsRight = entry.right + width <= window.innerWidth;
    element.style.left = `${fitsRight ? entry.right : Math.max(0, entry.left - width)}px`;
    element.style.top = `${entry.top}px`;
    keepInsideWindow(element);
  }, []);

  // Returns the click handler for one place. The menu closes without waiting for the move, whose
  // failures applyMove reports itself.
  const moveTo = (folderId?: string) => () => {
    onClose();
    const source = { kind: "connection", id: connectionId } as const;
    if (folderId) void applyMove(source, { kind: "folder", id: folderId }, "into");
    else void applyMove(source, undefined, "end");
  };
  return (
    <div ref={menu} role="menu" aria-label={t("connectionTree.moveTo")} className="ui-context-menu">
      <ContextMenuItem onClick={moveTo()}>
        <Folder aria-hidden="true" />
        {t("connectionTree.rootDirectory")}
      </ContextMenuItem>
      {listed.map(({ id, name }) => (
        <ContextMenuItem
          key={id}
          className="move-to__folder"
          style={{ "--depth": getConnectionFolderDepth(folders, id) - 1 } as CSSProperties}
          onClick={moveTo(id)}
        >
          <Folder aria-hidden="true" />
          <span data-tooltip-overflow>{name}</span>
        </ContextMenuItem>
      ))}
    </div>
  );
}
