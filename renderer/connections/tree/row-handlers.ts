/*
 * Turns pointer and key events on the tree into selecting, opening, moving and connecting. The
 * handlers find the row through the nearest data-index, which therefore has to be the row's
 * position in the same array that is passed in here. Selection and the menu are kept in the tree's
 * store, the open folders in the connection store. Moves by a held key are let through one at a
 * time by a flag that the whole module shares.
 */
import type { KeyboardEvent, MouseEvent } from "react";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { moveWithinContainer } from "./tree-actions.ts";
import type { TreeNodeRef } from "./tree-order.ts";
import type { TreeRow } from "./tree-rows.ts";
import type { Tree } from "./tree-store.ts";

type NodeRow = Exclude<TreeRow, { kind: "new-folder" }>;

/** The row that an event happened on; none for the space around the rows. */
export function rowOf(event: { target: EventTarget }, rows: readonly TreeRow[]): NodeRow | undefined {
  const element = (event.target as Element).closest<HTMLElement>("[data-index]");
  const row = element ? rows[Number(element.dataset.index)] : undefined;
  return row?.kind === "new-folder" ? undefined : row;
}

/**
 * Keeps the order of the rows, which a range selected with Shift is based on.
 */
export const connectionIdsOf = (rows: readonly TreeRow[]): string[] =>
  rows.flatMap((row) => (row.kind === "connection" ? row.value.id : []));

let isMoving = false;

/** A key that is held down moves on once the last move is stored. */
async function moveByKey(node: TreeNodeRef, event: KeyboardEvent): Promise<void> {
  // Only repeats are dropped. A fresh press goes through even while an earlier move is being
  // stored.
  if (event.repeat && isMoving) return;
  isMoving = true;
  requestAnimationFrame(() => document.activeElement?.scrollIntoView({ block: "nearest" }));
  // A refused or failed move resolves to false instead of throwing, so the flag is cleared after
  // those as well.
  await moveWithinContainer(node, event.key === "ArrowUp" ? "up" : "down");
  isMoving = false;
}

function focusNextRow({ key, target, currentTarget }: KeyboardEvent): void {
  const row = (target as Element).closest<HTMLElement>("[data-index]");
  // Up from row 0 gives -1, which no element has, so the fallback below keeps the focus on row 0.
  const index = Number(row?.dataset.index) + (key === "ArrowUp" ? -1 : 1);
  // Next to a row that was scrolled out of view none is drawn; the key then only leads back to that row.
  const next = currentTarget.querySelector<HTMLElement>(`[data-index="${index}"]`) ?? row;
  next?.focus();
  next?.scrollIntoView({ block: "nearest" });
}

/** What the pointer and the keyboard do to the rows. They are handled in one place, however many rows there are. */
export function rowHandlers(tree: Tree, rows: readonly TreeRow[], connect: (connection: ConnectionConfig) => unknown) {
  // React also passes on events from dialogs that the tree has opened, although they lie elsewhere in the page.
  const isElsewhere = ({ target, currentTarget }: { target: EventTarget; currentTarget: Element }) =>
    !currentTarget.contains(target as Element) || (target as Element).closest("input, .batch-bar") !== null;
  const { toggleExpandedFolder } = useConnectionStore.getState();

  function openMenu(row: NodeRow, x: number, y: number): void {
    const { selectConnection, selectFolder } = tree.getState();
    const { kind, value } = row;
    if (kind === "folder") selectFolder(value.id);
    else selectConnection(value.id);
    tree.setState({ menu: { x, y, node: { kind, id: value.id } } });
  }

  // Left acts only on an open folder and Right only on a closed one, while Enter and Space do
  // both. The result tells the caller whether the key was used.
  function pressFolder(row: NodeRow & { kind: "folder" }, event: KeyboardEvent): boolean {
    // Goes by what the focused element announces, not by the store, as a search shows folders open
    // that are not in the store's list.
    const isOpen = (event.target as Element).getAttribute("aria-expanded") === "true";
    const toggles = event.key === "Enter" || event.key === " " || event.key === (isOpen ? "ArrowLeft" : "ArrowRight");
    if (toggles) toggleExpandedFolder(row.value.id);
    return toggles;
  }

  return {
    onClick(event: MouseEvent) {
      if (isElsewhere(event)) return;
      const { selectFolder, selectConnection, toggleConnection, selectRange } = tree.getState();
      const row = rowOf(event, rows);
      if (!row) selectFolder(undefined);
      else if (row.kind === "folder") {
        // A click on the arrow opens or closes the folder but leaves the selection alone.
        if (!(event.target as Element).closest(".tree-row__arrow")) selectFolder(row.value.id);
        toggleExpandedFolder(row.value.id);
      } else if (event.ctrlKey || event.metaKey) toggleConnection(row.value.id);
      else if (event.shiftKey) selectRange(row.value.id, connectionIdsOf(rows));
      else selectConnection(row.value.id);
    },

    onDoubleClick(event: MouseEvent) {
      const row = isElsewhere(event) ? undefined : rowOf(event, rows);
      if (row?.kind === "connection") connect(row.value);
    },

    onContextMenu(event: MouseEvent) {
      if (isElsewhere(event)) return;
      event.preventDefault();
      const row = rowOf(event, rows);
      // Beside the rows the menu opens without a node, so it belongs to no row.
      if (!row) return tree.setState({ menu: { x: event.clientX, y: event.clientY } });
      // TreeList remembers the row focused last, so this is also where the focus returns after the
      // menu.
      (event.target as Element).closest<HTMLElement>("[data-index]")?.focus();
      openMenu(row, event.clientX, event.clientY);
    },

    onKeyDown(event: KeyboardEvent) {
      // Keys typed into an input are ignored here, so naming a row does not move or open anything.
      const row = isElsewhere(event) ? undefined : rowOf(event, rows);
      if (!row) return;
      const { kind, value } = row;
      const isUpOrDown = event.key === "ArrowUp" || event.key === "ArrowDown";
      // Has to come before the plain arrows, which would otherwise take the key and only move the
      // focus.
      if (isUpOrDown && event.altKey) {
        void moveByKey({ kind, id: value.id }, event);
      } else if (isUpOrDown) {
        focusNextRow(event);
      } else if (event.key === "ContextMenu" || (event.shiftKey && event.key === "F10")) {
        const { left, top } = (event.target as Element).getBoundingClientRect();
        // A key has no pointer position, so the menu opens 16 pixels inside the corner of the
        // focused element.
        openMenu(row, left + 16, top + 16);
      } else if (kind === "folder") {
        // Returning early leaves an unused key its default action.
        if (!pressFolder(row, event)) return;
      } else if (event.key === "Enter") {
        // Holding Enter connects once; its repeats are swallowed.
        if (!event.repeat) connect(value);
      } else if (event.key === " ") {
        // Replaces the whole selection with this one connection.
        tree.setState({ selectedId: value.id, selectedIds: new Set([value.id]) });
      } else return;
      event.preventDefault();
    },
  };
}
