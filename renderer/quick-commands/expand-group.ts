import { useQuickCommandStore } from "./quick-command-store.ts";

/** How long the pointer hovers over a group before it opens. */
const EXPAND_DELAY_MS = 500;

let timer: ReturnType<typeof setTimeout> | undefined;
let openedByHover: string | undefined;
let hoveredId: string | undefined;

/**
 * Called for moves of the pointer over a tag, and so not for a tag that has moved under a resting pointer, which stays
 * closed.
 */
export function hoverGroup(groupId: string): void {
  if (hoveredId === groupId) return;
  hoveredId = groupId;
  scheduleExpandGroup(groupId);
}

export function leaveGroup(): void {
  hoveredId = undefined;
  cancelExpandGroup();
}

/** Opens a group whose tag the pointer hovers over, also while a command is dragged. */
export function scheduleExpandGroup(groupId: string): void {
  cancelExpandGroup();
  timer = setTimeout(() => {
    const { expandedGroupId, inlineRename } = useQuickCommandStore.getState();
    // Another group would replace the commands, and with them the field in which a name is being typed.
    if (expandedGroupId === groupId || inlineRename) return;
    openedByHover = groupId;
    useQuickCommandStore.setState({ expandedGroupId: groupId });
  }, EXPAND_DELAY_MS);
}

export function cancelExpandGroup(): void {
  clearTimeout(timer);
  openedByHover = undefined;
}

/** Hovering may have opened the group just before the click that was meant to open it. That click leaves it open. */
export function toggleGroup(groupId: string): void {
  const isAlreadyOpen = openedByHover === groupId;
  cancelExpandGroup();
  if (isAlreadyOpen) return;
  const { expandedGroupId } = useQuickCommandStore.getState();
  useQuickCommandStore.setState({ expandedGroupId: expandedGroupId === groupId ? null : groupId });
}
