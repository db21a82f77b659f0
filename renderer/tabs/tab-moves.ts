import { useConnectionStore } from "../state/connection-store.ts";

/** Shows the tab beside, around the ends, and takes the focus along. */
export function focusRelativeTab(index: number, offset: number): void {
  const { tabs, setActiveTab } = useConnectionStore.getState();
  const target = (index + offset + tabs.length) % tabs.length;
  const tab = tabs[target];
  if (!tab) return;
  setActiveTab(tab.id);
  focusTab(target);
}

/** Lets a tab change places with its neighbour, if it has one there. */
export function moveTabByOffset(index: number, offset: number): void {
  const tabs = [...useConnectionStore.getState().tabs];
  const target = index + offset;
  const [tab, neighbour] = [tabs[index], tabs[target]];
  if (!tab || !neighbour) return;
  tabs[target] = tab;
  tabs[index] = neighbour;
  useConnectionStore.setState({ tabs });
  focusTab(target);
}

/** Slot k is the gap before the tab at position k. */
export function moveTabToSlot(from: number, slot: number): void {
  const { tabs } = useConnectionStore.getState();
  const tab = tabs[from];
  if (!tab) return;
  const gap = Math.max(0, Math.min(slot, tabs.length));
  useConnectionStore.setState({ tabs: tabs.toSpliced(from, 1).toSpliced(gap > from ? gap - 1 : gap, 0, tab) });
}

function focusTab(index: number): void {
  requestAnimationFrame(() => document.querySelector<HTMLElement>(`[data-tab-index="${index}"]`)?.focus());
}
