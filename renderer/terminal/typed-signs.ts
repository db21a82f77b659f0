/** The signs that type each control character beside Ctrl. Some of them are easier to reach than others. */
const CONTROL_CHARACTERS: [signs: string, character: string][] = [
  [" 2@`", "\0"],
  ["3[{", "\x1b"],
  ["4\\|", "\x1c"],
  ["5]}", "\x1d"],
  ["6^~", "\x1e"],
  ["7/_", "\x1f"],
  ["8?", "\x7f"],
];

/**
 * What a digit or sign types beside Ctrl or Alt. The widget would take it for the one in its place on a US keyboard.
 * Returns undefined for all other keys.
 */
export function typedSign(event: KeyboardEvent): string | undefined {
  const { key, ctrlKey, altKey, metaKey, location } = event;
  const isSign = /^[^a-z]$/iu.test(key) && location !== KeyboardEvent.DOM_KEY_LOCATION_NUMPAD;
  if (metaKey || !(ctrlKey || altKey) || !isSign || typesCharacter(event)) return undefined;
  const control = ctrlKey ? CONTROL_CHARACTERS.find(([signs]) => signs.includes(key))?.[1] : undefined;
  return altKey ? `\x1b${control ?? key}` : (control ?? "");
}

/** On a Mac, Alt types special characters. On Windows, AltGr does and counts as Ctrl with Alt. */
function typesCharacter(event: KeyboardEvent): boolean {
  const platform = window.zyravik.system.getPlatform();
  if (platform === "darwin") return event.altKey;
  return platform === "win32" && (event.getModifierState("AltGraph") || (event.ctrlKey && event.altKey));
}
