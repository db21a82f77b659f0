/** What a user can do by a key combination. Each id is also the key of the action's label among the settings' texts. */
export type ShortcutId = (typeof SHORTCUT_DEFINITIONS)[number]["id"];

interface ShortcutDefinition {
  id: string;
  defaultBindings: readonly string[];
  /** Shown in the settings while the user has chosen no combination. */
  display: string;
  customizable: boolean;
}

const action = <const Id extends string>(
  id: Id,
  defaultBindings: readonly [string, ...string[]],
  display = defaultBindings[0],
) => ({ id, defaultBindings, display, customizable: true }) satisfies ShortcutDefinition;

/** In the order that decides which action a conflict names. */
export const SHORTCUT_DEFINITIONS = [
  action("shortcutNewConnection", ["Ctrl+N"]),
  action("shortcutCloseTab", ["Ctrl+W"]),
  action("shortcutFind", ["Ctrl+F"]),
  { id: "shortcutSwitchTab", defaultBindings: [], display: "Ctrl+1..9", customizable: false },
  action("shortcutReconnect", ["Ctrl+Shift+T"]),
  action("shortcutCloneTab", ["Ctrl+Shift+N"]),
  action("shortcutFullscreen", ["F11"]),
  action("shortcutZoomIn", ["Ctrl+=", "Ctrl+Shift++"]),
  action("shortcutZoomOut", ["Ctrl+-"]),
  action("shortcutSidebar", ["Ctrl+B", "Alt+ArrowLeft"], "Ctrl+B / Alt+Left"),
  action("shortcutTerminal", ["Alt+ArrowUp"], "Alt+Up"),
  action("shortcutSftp", ["Ctrl+E", "Alt+ArrowDown"], "Ctrl+E / Alt+Down"),
  action("shortcutProcessManager", ["Ctrl+Shift+P"]),
  action("shortcutCommandPanel", ["Ctrl+Shift+K"]),
  action("shortcutSettings", ["Ctrl+,"]),
] as const;

/** The user's own combinations by shortcut id, as the settings hold them. */
export type CustomBindings = Readonly<Record<string, string>> | undefined;

/** The part of a key press that is compared with a binding. */
export type KeyPress = Pick<KeyboardEvent, "key" | "ctrlKey" | "shiftKey" | "altKey" | "metaKey">;

const KEY_NAMES = new Map([
  [" ", "Space"],
  ["Esc", "Escape"],
  ...["Left", "Right", "Up", "Down"].map((name): [string, string] => [name, `Arrow${name}`]),
  ["←", "ArrowLeft"],
  ["→", "ArrowRight"],
  ["↑", "ArrowUp"],
  ["↓", "ArrowDown"],
]);

function normalizeKey(key: string): string {
  return KEY_NAMES.get(key) ?? (key.length === 1 ? key.toUpperCase() : key);
}

const bindingText = (key: string, ctrl: boolean, shift: boolean, alt: boolean, meta: boolean): string =>
  [ctrl && "Ctrl", shift && "Shift", alt && "Alt", meta && "Meta", normalizeKey(key)]
    .filter((part) => part !== false)
    .join("+");

export const shortcutFromEvent = (press: KeyPress): string =>
  bindingText(press.key, press.ctrlKey, press.shiftKey, press.altKey, press.metaKey);

const MODIFIERS = /^(ctrl|control|shift|alt|meta)$/i;

/** The one form of a binding, however it was typed: "shift + control + t" becomes "Ctrl+Shift+T". */
export function normalizeShortcut(binding: string): string {
  const trimmed = binding.trim();
  const isPlusKey = trimmed === "+" || trimmed.endsWith("++");
  const parts = (isPlusKey ? trimmed.slice(0, -1) : trimmed)
    .split("+")
    .map((part) => part.trim())
    .filter(Boolean);
  const has = (...names: string[]) => parts.some((part) => names.includes(part.toLowerCase()));
  const key = isPlusKey ? "+" : (parts.find((part) => !MODIFIERS.test(part)) ?? "");
  return bindingText(key, has("ctrl", "control"), has("shift"), has("alt"), has("meta"));
}

/** The user's own combination for an action. One that the settings would refuse, as a backup can bring it, is none. */
export function customBinding(id: string, custom: CustomBindings): string | undefined {
  const chosen = custom?.[id]?.trim();
  return chosen && isAllowedShortcutCapture(chosen) ? chosen : undefined;
}

/** The combinations in force for an action: the user's own one, or every default. */
export function getShortcutBindings(id: string, custom: CustomBindings): string[] {
  const definition = SHORTCUT_DEFINITIONS.find((shortcut) => shortcut.id === id);
  if (!definition) return [];
  const chosen = customBinding(id, custom);
  return (chosen ? [chosen] : definition.defaultBindings).map(normalizeShortcut);
}

/** Whether a sign needs Shift depends on the keyboard, so it makes no difference there. */
const SHIFT_OF_SIGN = /Shift\+(?=(Alt\+)?(Meta\+)?[^\p{L}\p{N}]$)/u;

const answersTo = (id: string, binding: string, custom: CustomBindings): boolean =>
  getShortcutBindings(id, custom).some((own) => own.replace(SHIFT_OF_SIGN, "") === binding.replace(SHIFT_OF_SIGN, ""));

export const matchesShortcut = (press: KeyPress, id: ShortcutId, custom: CustomBindings): boolean =>
  answersTo(id, shortcutFromEvent(press), custom);

/** An element with `aria-keyshortcuts` answers those keys itself while it, or something in it, has the focus. */
export function isAnnouncedByFocus(event: KeyboardEvent): boolean {
  const own = (event.target as Element).closest?.("[aria-keyshortcuts]")?.getAttribute("aria-keyshortcuts") ?? "";
  return own.split(/\s+/).filter(Boolean).map(normalizeShortcut).includes(shortcutFromEvent(event));
}

/** The first other action that already answers to the binding. */
export function findShortcutConflict(id: string, binding: string, custom: CustomBindings): ShortcutId | null {
  const wanted = normalizeShortcut(binding);
  const isTaken = (other: string) => other !== id && answersTo(other, wanted, custom);
  return SHORTCUT_DEFINITIONS.find((shortcut) => isTaken(shortcut.id))?.id ?? null;
}

/** A binding must not take a key that people type with. */
export function isAllowedShortcutCapture(binding: string): boolean {
  return /^(Ctrl|(Shift\+)?(Alt|Meta))\+|^(Shift\+)?F([1-9]|1[0-2])$/.test(normalizeShortcut(binding));
}

let isRecording = false;

/** While the settings wait for a key press to record, no shortcut acts. */
export function setShortcutRecordingActive(isActive: boolean): void {
  isRecording = isActive;
}
export const isShortcutRecordingActive = (): boolean => isRecording;
