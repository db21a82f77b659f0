import type { TreeMovePosition, TreeNodeRef } from "./tree-order.ts";
import type { TreeRow } from "./tree-rows.ts";

/** Where what is dragged would go. Without a target, to the end of the top level. */
export interface DropPlace {
  position: TreeMovePosition;
  target?: TreeNodeRef;
}

/** How much of a folder's row, at either edge, stands for the place beside it; in pixels. */
const EDGE_FOR_FOLDERS = 8;
const EDGE_FOR_CONNECTIONS = 6;
const MIN_EDGE = 3;

/**
 * The upper half of a connection's row stands for the place before it, the lower half for the one after it. The last of
 * a folder leaves its middle out, so that a resting hand changes nothing there.
 */
export function getConnectionDropPlacement(relativeY: number, hasNextSibling: boolean): "before" | "after" | "keep" {
  if (relativeY < (hasNextSibling ? 0.5 : 0.35)) return "before";
  return hasNextSibling || relativeY > 0.65 ? "after" : "keep";
}

/** Over a folder: into it, or beside it near the edges of its row. */
export function getFolderDropZone(
  offsetY: number,
  rowHeight: number,
  edge = EDGE_FOR_FOLDERS,
): "before" | "after" | "into" {
  const reach = Math.max(MIN_EDGE, Math.min(edge, Math.floor(rowHeight / 3)));
  if (offsetY <= reach) return "before";
  return offsetY >= rowHeight - reach ? "after" : "into";
}

/** The place that the pointer shows over a row, `offsetY` below its top. */
export function dropPlaceOver(
  row: TreeRow,
  offsetY: number,
  rowHeight: number,
  drag: { kind: TreeNodeRef["kind"]; place: DropPlace | undefined },
): DropPlace {
  if (row.kind === "new-folder") return { position: "end" };
  const target = { kind: row.kind, id: row.value.id };
  if (row.kind === "folder") {
    const edge = drag.kind === "folder" ? EDGE_FOR_FOLDERS : EDGE_FOR_CONNECTIONS;
    return { target, position: getFolderDropZone(offsetY, rowHeight, edge) };
  }
  const placement = getConnectionDropPlacement(offsetY / rowHeight, row.position < row.siblingCount);
  if (placement !== "keep") return { target, position: placement };
  return isSamePlace(drag.place, { target, position: "before" })
    ? { target, position: "before" }
    : { target, position: "after" };
}

export const isSamePlace = (one: DropPlace | undefined, other: DropPlace | undefined): boolean =>
  one?.position === other?.position &&
  one?.target?.kind === other?.target?.kind &&
  one?.target?.id === other?.target?.id;

/** Above which row the place is marked by a line, and at which depth; nothing for a place inside a folder. */
export function dropLineOf(rows: readonly TreeRow[], place: DropPlace): { index: number; depth: number } | undefined {
  const { position, target } = place;
  if (!target) return { index: rows.length, depth: 0 };
  const index = rows.findIndex((row) => row.kind === target.kind && row.value.id === target.id);
  const depth = rows[index]?.depth;
  if (depth === undefined || position === "into") return undefined;
  if (position === "before") return { index, depth };
  // The place after an open folder is below everything in that folder.
  const next = rows.findIndex((row, at) => at > index && row.depth <= depth);
  return { index: next < 0 ? rows.length : next, depth };
}
