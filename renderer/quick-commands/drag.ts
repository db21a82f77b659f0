import type { DragEvent } from "react";
import { create } from "zustand";
import { cancelExpandGroup, scheduleExpandGroup } from "./expand-group.ts";
import { commandsIn, moveToGroup, placeAtEnd, placeBefore, placeGroupBeside, UNGROUPED } from "./list-order.ts";
import { changeLists, useQuickCommandStore } from "./quick-command-store.ts";

/**
 * What is being dragged, and where it would land: a drop goes to the marked place, even if the pointer has moved on.
 */
interface QuickCommandDragState {
  cmdId: string | null;
  /** The command in front of which the dragged one would land. */
  cmdOverId: string | null;
  /** The group at whose end the dragged command would land. */
  dropAtEndGroupId: string | null;
  /** The group whose commands a command of another group is over. */
  gridGroupId: string | null;
  /** The tag that a command is over. */
  hoverGroupId: string | null;
  groupId: string | null;
  /** The tag beside which the dragged group would land, and on which side. */
  groupOverId: string | null;
  groupOverSide: "left" | "right";
}

const NO_DRAG: QuickCommandDragState = {
  cmdId: null,
  cmdOverId: null,
  dropAtEndGroupId: null,
  gridGroupId: null,
  hoverGroupId: null,
  groupId: null,
  groupOverId: null,
  groupOverSide: "left",
};

export const useQuickCommandDrag = create<QuickCommandDragState>(() => NO_DRAG);
const drag = useQuickCommandDrag;

const GROUP_PREFIX = "group:";

type ElementDrag = DragEvent<HTMLElement>;

/** On a command, the left part means in front of it; the rest means behind it. */
function getQuickCommandDropPlacement(relativeX: number, hasNext: boolean): "before" | "before-next" | "end" {
  if (relativeX < 0.35) return "before";
  return hasNext ? "before-next" : "end";
}

export function handleCmdDragStart(event: ElementDrag, cmdId: string): void {
  startDrag(event, cmdId);
  drag.setState({ cmdId });
}

export function handleGroupDragStart(event: ElementDrag, groupId: string): void {
  startDrag(event, `${GROUP_PREFIX}${groupId}`);
  showDragImage(event);
  drag.setState({ groupId });
}

function startDrag(event: ElementDrag, data: string): void {
  event.dataTransfer.setData("text/plain", data);
  event.dataTransfer.effectAllowed = "move";
  // The listener is on the element itself. When another group opens during the drag, the element leaves the page, and
  // its events no longer bubble.
  event.currentTarget.addEventListener("dragend", endDrag, { once: true });
}

/** Shows a copy of the tag under the pointer, because the tag itself is dimmed. */
function showDragImage({ currentTarget, clientX, clientY, dataTransfer }: ElementDrag): void {
  const { left, top } = currentTarget.getBoundingClientRect();
  const copy = currentTarget.cloneNode(true) as HTMLElement;
  Object.assign(copy.style, { position: "fixed", top: "-1000px", opacity: "0.7" });
  document.body.append(copy);
  dataTransfer.setDragImage(copy, clientX - left, clientY - top);
  setTimeout(() => copy.remove());
}

function endDrag(): void {
  cancelExpandGroup();
  drag.setState(NO_DRAG);
}

export function handleCmdDragOver(event: ElementDrag, targetId: string, groupId: string): void {
  if (!accept(event)) return;
  const { cmdId } = drag.getState();
  if (!cmdId || cmdId === targetId) return;
  const { commands, groups } = useQuickCommandStore.getState();
  const siblings = commandsIn(groupId, commands, groups);
  const next = siblings[siblings.findIndex(({ id }) => id === targetId) + 1];
  const placement = getQuickCommandDropPlacement(relativeX(event), next !== undefined);
  drag.setState({
    cmdOverId: { before: targetId, "before-next": next?.id ?? null, end: null }[placement],
    dropAtEndGroupId: placement === "end" ? groupId : null,
    gridGroupId: null,
  });
}

export function handleCmdDragLeave(event: ElementDrag): void {
  if (isLeaving(event)) drag.setState({ cmdOverId: null, dropAtEndGroupId: null });
}

export function handleCmdDrop(event: ElementDrag, targetId: string, groupId: string): void {
  const { cmdOverId, dropAtEndGroupId } = drag.getState();
  if (dropAtEndGroupId === groupId) {
    handleDropAtEnd(event, groupId);
    return;
  }
  const cmdId = takeDrop(event);
  if (!cmdId || cmdId === targetId || !cmdOverId) return;
  changeLists({ commands: placeBefore(useQuickCommandStore.getState().commands, cmdId, cmdOverId) });
}

/** Handles a drag over the space around the commands of a group. */
export function handleGridDragOver(event: ElementDrag, groupId: string): void {
  if (!accept(event)) return;
  const { cmdId } = drag.getState();
  if (!cmdId) return;
  const { commands, groups } = useQuickCommandStore.getState();
  const isOwn = commandsIn(groupId, commands, groups).some(({ id }) => id === cmdId);
  if (isOwn) drag.setState({ cmdOverId: null, gridGroupId: null, dropAtEndGroupId: groupId });
  else drag.setState({ gridGroupId: groupId });
}

export function handleGridDragLeave(event: ElementDrag): void {
  if (isLeaving(event)) drag.setState({ gridGroupId: null, dropAtEndGroupId: null });
}

export function handleDropAtEnd(event: ElementDrag, groupId: string): void {
  const cmdId = takeDrop(event);
  if (cmdId) changeLists({ commands: placeAtEnd(useQuickCommandStore.getState().commands, cmdId, groupId) });
}

export function handleGroupDragOver(event: ElementDrag, targetId: string): void {
  if (!accept(event)) return;
  const { cmdId, groupId, hoverGroupId } = drag.getState();
  if (cmdId) {
    if (hoverGroupId !== targetId) scheduleExpandGroup(targetId);
    drag.setState({ hoverGroupId: targetId });
  } else if (groupId && groupId !== targetId && targetId !== UNGROUPED) {
    drag.setState({ groupOverId: targetId, groupOverSide: relativeX(event) < 0.5 ? "left" : "right" });
  }
}

export function handleGroupDragLeave(event: ElementDrag): void {
  if (!isLeaving(event)) return;
  cancelExpandGroup();
  drag.setState({ groupOverId: null, groupOverSide: "left", hoverGroupId: null });
}

export function handleGroupDrop(event: ElementDrag, targetId: string): void {
  const { groupOverSide } = drag.getState();
  const data = takeDrop(event);
  const { commands, groups } = useQuickCommandStore.getState();
  if (data.startsWith(GROUP_PREFIX)) {
    const groupId = data.slice(GROUP_PREFIX.length);
    changeLists({ groups: placeGroupBeside(groups, groupId, targetId, groupOverSide) });
  } else if (data) {
    useQuickCommandStore.setState({ expandedGroupId: targetId });
    changeLists({ commands: moveToGroup(commands, data, targetId) });
  }
}

/**
 * Returns false for what comes from elsewhere, such as a file. An element has to accept what enters it, too: a drop that
 * follows at once would be refused.
 */
function accept(event: ElementDrag): boolean {
  const { cmdId, groupId } = drag.getState();
  if (!cmdId && !groupId) return false;
  event.preventDefault();
  event.stopPropagation();
  event.dataTransfer.dropEffect = "move";
  return true;
}

/** Returns an empty text for what comes from elsewhere. */
function takeDrop(event: ElementDrag): string {
  if (!accept(event)) return "";
  endDrag();
  return event.dataTransfer.getData("text/plain");
}

const isLeaving = ({ currentTarget, relatedTarget }: ElementDrag): boolean =>
  !currentTarget.contains(relatedTarget as Node | null);

function relativeX({ currentTarget, clientX }: ElementDrag): number {
  const { left, width } = currentTarget.getBoundingClientRect();
  return (clientX - left) / width;
}
