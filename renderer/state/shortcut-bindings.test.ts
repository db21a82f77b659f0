import assert from "node:assert/strict";
import test from "node:test";
import {
  findShortcutConflict,
  getShortcutBindings,
  isAllowedShortcutCapture,
  matchesShortcut,
  normalizeShortcut,
  shortcutFromEvent,
} from "./shortcut-bindings.ts";

const press = (key: string, ...held: ("ctrl" | "shift" | "alt" | "meta")[]) => ({
  key,
  ctrlKey: held.includes("ctrl"),
  shiftKey: held.includes("shift"),
  altKey: held.includes("alt"),
  metaKey: held.includes("meta"),
});

for (const [typed, kept] of [
  ["ctrl + shift + t", "Ctrl+Shift+T"],
  ["shift+control+t", "Ctrl+Shift+T"],
  ["Ctrl+Shift++", "Ctrl+Shift++"],
  ["+", "+"],
  ["Alt+←", "Alt+ArrowLeft"],
  ["ctrl+a+b", "Ctrl+A"],
] as const) {
  test(`the shortcut ${typed} is kept as ${kept}`, () => assert.equal(normalizeShortcut(typed), kept));
}

test("a key press reads like its binding", () => {
  assert.equal(shortcutFromEvent(press(" ", "ctrl", "alt")), "Ctrl+Alt+Space");
  // Whether these need Shift depends on the keyboard.
  for (const held of [["ctrl"], ["ctrl", "shift"]] as const) {
    for (const key of "+=") assert.ok(matchesShortcut(press(key, ...held), "shortcutZoomIn", undefined));
  }
  assert.ok(!matchesShortcut(press("n", "ctrl", "alt"), "shortcutNewConnection", undefined));
});

test("a combination of the user's own replaces every default", () => {
  // A backup can bring a plain letter.
  const custom = { shortcutSidebar: " ctrl+shift+s ", shortcutSftp: "  ", shortcutFind: "e" };
  assert.deepEqual(getShortcutBindings("shortcutSidebar", custom), ["Ctrl+Shift+S"]);
  assert.deepEqual(getShortcutBindings("shortcutSftp", custom), ["Ctrl+E", "Alt+ArrowDown"]);
  assert.deepEqual(getShortcutBindings("shortcutFind", custom), ["Ctrl+F"]);
  assert.equal(findShortcutConflict("shortcutSftp", "ctrl+b", {}), "shortcutSidebar");
  assert.equal(findShortcutConflict("shortcutSftp", "ctrl+b", custom), null);
  assert.equal(findShortcutConflict("shortcutSidebar", "Ctrl+B", {}), null);
});

test("a binding leaves the keys that people type with alone", () => {
  for (const allowed of ["Ctrl+K", "Ctrl+Shift+K", "Alt+X", "Shift+Alt+X", "Meta+J", "F5", "Shift+F5", "F12"]) {
    assert.ok(isAllowedShortcutCapture(allowed), allowed);
  }
  for (const refused of ["K", "Shift+K", "F13", "Enter", "Shift+Tab"]) {
    assert.ok(!isAllowedShortcutCapture(refused), refused);
  }
});
