import { useQuickCommandStore } from "./quick-command-store.ts";

/** How long the pointer rests on a group before it opens. */
const EXPAND_DELAY_MS = 500;

let timer: ReturnType<typeof setTimeout> | undefined;
let openedByRest: string | undefined;

/** Opens a group whose tag the pointer rests on, with or without a command in hand. */
export function scheduleExpandGroup(groupId: string): void {
  cancelExpandGroup();
  timer = setTimeout(() => {
    const { expandedGroupId, inlineRename } = useQuickCommandStore.getState();
    // A name being typed would go with the commands around it.
    if (expandedGroupId === groupId || inlineRename) return;
    openedByRest = groupId;
    useQuickCommandStore.setState({ expandedGroupId: groupId });
  }, EXPAND_DELAY_MS);
}

export function cancelExpandGroup(): void {
  clearTimeout(timer);
  openedByRest = undefined;
}

/** Whoever clicks a tag to open it may find it open already, by the pointer's rest: the click then leaves it open. */
export function toggleGroup(groupId: string): void {
  const isAlreadyOpen = openedByRest === groupId;
  cancelExpandGroup();
  if (isAlreadyOpen) return;
  const { expandedGroupId } = useQuickCommandStore.getState();
  useQuickCommandStore.setState({ expandedGroupId: expandedGroupId === groupId ? null : groupId });
}
