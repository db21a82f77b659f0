import { useQuickCommandStore } from "./quick-command-store.ts";

/** How long the pointer hovers over a group before it opens. */
const EXPAND_DELAY_MS = 500;

let timer: ReturnType<typeof setTimeout> | undefined;
let openedByHover: string | undefined;
let hoveredId: string | undefined;

/** The pointer moves on a tag. A tag that has only slid under it stays closed. */
export function hoverGroup(groupId: string): void {
  if (hoveredId === groupId) return;
  hoveredId = groupId;
  scheduleExpandGroup(groupId);
}

export function leaveGroup(): void {
  hoveredId = undefined;
  cancelExpandGroup();
}

/** Opens a group whose tag the pointer hovers over, with or without a command in hand. */
export function scheduleExpandGroup(groupId: string): void {
  cancelExpandGroup();
  timer = setTimeout(() => {
    const { expandedGroupId, inlineRename } = useQuickCommandStore.getState();
    // A name being typed would go with the commands around it.
    if (expandedGroupId === groupId || inlineRename) return;
    openedByHover = groupId;
    useQuickCommandStore.setState({ expandedGroupId: groupId });
  }, EXPAND_DELAY_MS);
}

export function cancelExpandGroup(): void {
  clearTimeout(timer);
  openedByHover = undefined;
}

/** Whoever clicks a tag to open it may find it open already, by hovering: the click then leaves it open. */
export function toggleGroup(groupId: string): void {
  const isAlreadyOpen = openedByHover === groupId;
  cancelExpandGroup();
  if (isAlreadyOpen) return;
  const { expandedGroupId } = useQuickCommandStore.getState();
  useQuickCommandStore.setState({ expandedGroupId: expandedGroupId === groupId ? null : groupId });
}
