import type { DragEvent } from "react";
import { useConnectionStore } from "../../state/connection-store.ts";
import { type DropPlace, dropPlaceOver, isSamePlace } from "./drop-place.ts";
import { openFolder } from "./open-folder.ts";
import { rowOf } from "./row-handlers.ts";
import { applyMove, applyMoveBatch } from "./tree-actions.ts";
import { MAX_FOLDER_DEPTH, moveTreeNode, type TreeNodeRef } from "./tree-order.ts";
import type { TreeRow } from "./tree-rows.ts";
import type { Tree } from "./tree-store.ts";

const FOLDER_PREFIX = "folder:";
const DRAG_IMAGE_OFFSET_PX = 20;

/** Lets the rows be dragged to another place: one folder, one connection, or all that are selected. */
export function dragHandlers(tree: Tree, rows: readonly TreeRow[]) {
  const end = () => tree.setState({ dragged: [], dropPlace: undefined });
  const showPlace = (dropPlace: DropPlace | undefined) => {
    if (!isSamePlace(tree.getState().dropPlace, dropPlace)) tree.setState({ dropPlace });
  };

  const handleDragOver = (event: DragEvent) => {
    event.preventDefault();
    const { dragged, dropPlace } = tree.getState();
    const place = placeUnder(event, rows, dragged[0]?.kind ?? "connection", dropPlace);
    const isOffered = isSamePlace(place, dropPlace) || mayGoTo(place, dragged[0]);
    event.dataTransfer.dropEffect = isOffered ? "move" : "none";
    showPlace(isOffered ? place : undefined);
    if (isOffered && place.position === "into") openFolder(place.target?.id);
  };

  return {
    onDragStart(event: DragEvent) {
      const row = rowOf(event, rows);
      if (!row) return;
      const { kind, value } = row;
      const { selectedIds } = tree.getState();
      event.dataTransfer.effectAllowed = "move";
      // Below the pointer, so that it does not cover the place where the row would go.
      const element = event.target as Element;
      const fromLeft = event.clientX - element.getBoundingClientRect().left;
      event.dataTransfer.setDragImage(element, fromLeft, -DRAG_IMAGE_OFFSET_PX);
      event.dataTransfer.setData("text/plain", kind === "folder" ? `${FOLDER_PREFIX}${value.id}` : value.id);
      const isSelection = kind === "connection" && selectedIds.has(value.id);
      const ids = isSelection ? [...selectedIds] : [value.id];
      tree.setState({ dragged: ids.map((id) => ({ kind, id })) });
    },

    // A pointer that stops right after it has entered a row may cause no further event before the drop.
    onDragEnter: handleDragOver,
    onDragOver: handleDragOver,

    onDragLeave(event: DragEvent) {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) showPlace(undefined);
    },

    onDrop(event: DragEvent) {
      event.preventDefault();
      // A drag from another window has left nothing here but its data.
      const { dragged, dropPlace } = tree.getState();
      const sources = dragged.length > 0 ? dragged : nodesNamedBy(event.dataTransfer.getData("text/plain"));
      end();
      const [source] = sources;
      if (!source || !dropPlace) return;
      const { target, position } = dropPlace;
      if (sources.length > 1) void applyMoveBatch(sources, target, position);
      else void applyMove(source, target, position);
    },

    onDragEnd: end,
  };
}

function placeUnder(
  event: DragEvent,
  rows: readonly TreeRow[],
  kind: TreeNodeRef["kind"],
  place: DropPlace | undefined,
): DropPlace {
  const row = rowOf(event, rows);
  const element = (event.target as Element).closest("[data-index]");
  if (!row || !element) return { position: "end" };
  const { top, height } = element.getBoundingClientRect();
  return dropPlaceOver(row, event.clientY - top, height, { kind, place });
}

/** Refuses, while still dragging, to nest a folder too deep or inside itself. */
function mayGoTo({ target, position }: DropPlace, source: TreeNodeRef | undefined): boolean {
  if (source?.kind !== "folder") return true;
  return moveTreeNode(useConnectionStore.getState(), source, target, position, MAX_FOLDER_DEPTH).ok;
}

function nodesNamedBy(data: string): TreeNodeRef[] {
  if (!data) return [];
  return data.startsWith(FOLDER_PREFIX)
    ? [{ kind: "folder", id: data.slice(FOLDER_PREFIX.length) }]
    : [{ kind: "connection", id: data }];
}
