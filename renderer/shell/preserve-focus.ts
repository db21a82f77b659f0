import { useAppStore } from "../state/app-store.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { focusTerminalInFront } from "../terminal/terminal-cache.ts";

/**
 * What a press acts on at once. Text fields, terminals and the rows of files take the keyboard when they are pressed.
 */
const CONTROLS = 'button, label, a, th, hr, input[type="checkbox"], [role="button"], [role="tab"], [role="separator"]';

/**
 * Lets the user go on typing where he was after he has pressed a control with the mouse: a Space that he types next
 * must not press it again. Whatever the press opens finds the focus in its old place, and returns it there. In a
 * dialog, the controls take the focus as usual. When a pane is hidden with the focus in it, the terminal in front gets
 * the focus, at once or when it is shown again.
 */
export function preserveFocus(): () => void {
  let pressed: Element | null = null;
  let focused: Element | null = null;
  const press = ({ target }: MouseEvent) => {
    const control = (target as Element).closest(CONTROLS);
    pressed = control?.closest(".dialog-overlay") ? null : control;
    focused = document.activeElement;
  };
  const keepFocus = (event: MouseEvent) => {
    if (!pressed || event.defaultPrevented) return;
    const isDraggable = event.button === 0 && (pressed as HTMLElement).draggable;
    if (!isDraggable) event.preventDefault();
    // A name that is typed in its place is accepted when the focus leaves the field.
    if (focused instanceof HTMLInputElement && !pressed.closest(".notifications")) {
      focused.blur();
      if (focused.isConnected) focused.focus({ preventScroll: true });
    }
  };
  // What can be dragged has to take the focus, and the checkbox of a label takes it too.
  const release = ({ type }: Event) => {
    // The click follows before this timer.
    if (type !== "click") setTimeout(() => (pressed = null));
    const control = pressed instanceof HTMLLabelElement ? pressed.control : pressed;
    const { activeElement } = document;
    if (!control || (activeElement !== control && activeElement !== document.body)) return;
    (activeElement as HTMLElement).blur();
    (focused as HTMLElement | null)?.focus({ preventScroll: true });
  };
  let panes = shownPanes();
  const followPanes = () => {
    const before = panes;
    panes = shownPanes();
    if (panes !== before) requestAnimationFrame(restoreTerminalFocus);
  };
  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener("mousedown", press, { capture: true, signal });
  document.addEventListener("mousedown", keepFocus, { signal });
  for (const end of ["mouseup", "click", "dragend"]) document.addEventListener(end, release, { signal });
  const subscriptions = [useAppStore.subscribe(followPanes), useWorkbenchStore.subscribe(followPanes)];
  return () => {
    listeners.abort();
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
