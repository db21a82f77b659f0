import type { Confirm } from "../../kit/question/confirm.ts";
import { useAppStore } from "../../state/app-store.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import type { DialogId } from "../../state/dialogs.ts";
import { sessionInFront } from "../../state/tabs.ts";
import { useWorkbenchStore } from "../../state/workbench-store.ts";
import { requestCloseTab } from "../../tabs/close-tabs.ts";
import { hasDialog } from "../dialog-table.ts";
import { toggleFullscreen } from "../full-screen.ts";
import {
  isShortcutRecordingActive,
  matchesShortcut,
  normalizeShortcut,
  type ShortcutId,
  shortcutFromEvent,
} from "./bindings.ts";
import { cloneActiveSession, reconnectActiveSession } from "./session-actions.ts";

/** What a shortcut does; the answer false leaves the key to the page. */
type Action = (event: KeyboardEvent, confirm: Confirm) => unknown;
type Trigger = ShortcutId | ((event: KeyboardEvent) => boolean);

const app = useAppStore.getState;

/** A binding that was given to two actions belongs to the first of them. */
const ACTIONS: [Trigger, Action][] = [
  ["shortcutNewConnection", () => openDialog("connection")],
  ["shortcutSettings", () => openDialog("settings")],
  ["shortcutCloseTab", closeWhatIsInFront],
  ["shortcutSidebar", () => app().toggleSidebar()],
  ["shortcutTerminal", () => app().toggleTerminal()],
  ["shortcutSftp", () => app().toggleSftpPanel()],
  ["shortcutProcessManager", () => openDialog("process-manager")],
  [(event) => event.ctrlKey && event.shiftKey && event.key.toUpperCase() === "D", toggleDebugPanel],
  ["shortcutCommandPanel", () => app().toggleQuickCmdPanel()],
  ["shortcutZoomIn", () => app().zoomIn()],
  ["shortcutZoomOut", () => app().zoomOut()],
  [(event) => event.ctrlKey && event.key === "0", () => app().zoomReset()],
  ["shortcutFind", openFindBar],
  [(event) => /^Ctrl\+[1-9]$/.test(shortcutFromEvent(event)), (event) => showTab(Number(event.key))],
  ["shortcutReconnect", reconnectActiveSession],
  ["shortcutCloneTab", cloneActiveSession],
  ["shortcutFullscreen", toggleFullscreen],
];

/** Hears every key of the window before the focused element does. */
export function dispatchShortcuts(confirm: Confirm): () => void {
  const dispatch = (event: KeyboardEvent) => handleKey(event, confirm);
  window.addEventListener("keydown", dispatch, true);
  return () => window.removeEventListener("keydown", dispatch, true);
}

function handleKey(event: KeyboardEvent, confirm: Confirm): void {
  // Questions answer Escape and Ctrl+W themselves.
  const isAsking = document.querySelector('[data-modal-layer="confirm"], [data-modal-layer="prompt"]');
  if (isShortcutRecordingActive() || isAsking || isAnnouncedByFocus(event)) return;

  const custom = app().settings?.keyboardShortcuts;
  const topmostDialog = [...document.querySelectorAll(".dialog-overlay")].at(-1);
  if (topmostDialog) {
    if (event.key === "Escape" || matchesShortcut(event, "shortcutCloseTab", custom)) closeDialog(event, topmostDialog);
    return;
  }

  const isMeant = (trigger: Trigger) =>
    typeof trigger === "string" ? matchesShortcut(event, trigger, custom) : trigger(event);
  const action = ACTIONS.find(([trigger]) => isMeant(trigger))?.[1];
  if (action) {
    if (action(event, confirm) !== false) event.preventDefault();
  } else if (event.key === "Escape" && !isInSelectMenu(event)) {
    closeUndrawnDialog();
  }
}

/** Presses the dialog's own close control, so that the dialog can ask about what is not saved. */
function closeDialog(event: KeyboardEvent, overlay: Element): void {
  const hasOpenMenu = document.querySelector('.ui-select-menu, [role="menu"]') !== null;
  const control = overlay.querySelector<HTMLElement>("[data-dialog-close]");
  if (!control || (event.key === "Escape" && hasOpenMenu)) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  control.click();
}

/** An element with `aria-keyshortcuts` answers those keys itself while it, or something in it, has the focus. */
function isAnnouncedByFocus(event: KeyboardEvent): boolean {
  const own = (event.target as Element).closest?.("[aria-keyshortcuts]")?.getAttribute("aria-keyshortcuts") ?? "";
  return own.split(/\s+/).filter(Boolean).map(normalizeShortcut).includes(shortcutFromEvent(event));
}

const isInSelectMenu = (event: KeyboardEvent): boolean =>
  Boolean((event.target as Element).closest?.(".ui-select-menu"));

function openDialog(dialog: DialogId): void {
  if (!hasDialog(dialog)) return;
  app().setEditConnection(null);
  app().setActiveDialog(dialog);
}

/** A dialog can be chosen and still have nothing to show, as while it reads the settings. */
function closeUndrawnDialog(): boolean {
  const { activeDialog, processDetailOpen, setProcessDetailOpen, closeDialog: close } = app();
  if (processDetailOpen) setProcessDetailOpen(false);
  else if (activeDialog) close();
  return processDetailOpen || activeDialog !== null;
}

function closeWhatIsInFront(event: KeyboardEvent, confirm: Confirm): boolean | undefined {
  if (isInSelectMenu(event)) return false;
  if (closeUndrawnDialog()) return;
  const { tabs, activeTabId } = useConnectionStore.getState();
  const tab = tabs.find(({ id }) => id === activeTabId);
  // A window that shows nothing but an empty tab closes itself.
  if (!tab || (tab.kind === "empty" && tabs.length === 1)) window.zyravik.system.closeCurrentWindow();
  else void requestCloseTab(tab.id, confirm);
}

function openFindBar(): boolean {
  const sessionId = sessionInFront(useConnectionStore.getState());
  if (sessionId) app().openFindBar(sessionId);
  return sessionId !== undefined;
}

function showTab(place: number): boolean {
  const { tabs, setActiveTab } = useConnectionStore.getState();
  const tab = tabs[place - 1];
  if (tab) setActiveTab(tab.id);
  return tab !== undefined;
}

function toggleDebugPanel(): void {
  useWorkbenchStore.setState(({ debugVisible }) => ({ debugVisible: !debugVisible }));
}
