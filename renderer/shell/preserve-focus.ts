import { useAppStore } from "../state/app-store.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { focusTerminalInFront } from "../terminal/terminal-cache.ts";

const FRAME_BUTTON = [".tool-bar", ".status-bar", ".tab-bar__manager", ".tab-bar__actions", ".command-bar"]
  .map((bar) => `${bar} button`)
  .join();

/**
 * Lets the user go on typing where he was after he has pressed a button of the window's frame. When a pane is hidden
 * with the focus in it, the terminal in front gets the focus, at once or when it is shown again.
 */
export function preserveFocus(): () => void {
  const press = (event: MouseEvent) => {
    if ((event.target as Element).closest(FRAME_BUTTON)) event.preventDefault();
  };
  let panes = shownPanes();
  const followPanes = () => {
    const before = panes;
    panes = shownPanes();
    if (panes !== before) requestAnimationFrame(restoreTerminalFocus);
  };
  document.addEventListener("mousedown", press);
  const subscriptions = [useAppStore.subscribe(followPanes), useWorkbenchStore.subscribe(followPanes)];
  return () => {
    document.removeEventListener("mousedown", press);
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

function shownPanes(): string {
  const { sidebarVisible, terminalVisible, sftpPanelVisible, quickCmdPanelVisible } = useAppStore.getState();
  const { debugVisible } = useWorkbenchStore.getState();
  return [sidebarVisible, terminalVisible, sftpPanelVisible, quickCmdPanelVisible, debugVisible].join();
}

function restoreTerminalFocus(): void {
  if (document.activeElement === document.body) focusTerminalInFront();
}
