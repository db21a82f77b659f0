export const isModifier = ({ key }: { key: string }): boolean =>
  /^(Shift|Control|Alt|AltGraph|Meta|CapsLock)$/.test(key);

export const hasCommandKey = ({ ctrlKey, altKey, metaKey }: KeyboardEvent): boolean => ctrlKey || altKey || metaKey;

/** The keys by which the browser pastes. */
export const isPasteKey = ({ key, ctrlKey, metaKey, shiftKey, altKey }: KeyboardEvent): boolean =>
  !altKey && (((ctrlKey || metaKey) && key.toLowerCase() === "v") || (shiftKey && key === "Insert") || key === "Paste");

/** Ctrl with a letter, which a shell or a full-screen program takes as a command of its own. */
export const isControlCharacter = (key: KeyboardEvent): boolean =>
  key.ctrlKey && !key.shiftKey && !key.altKey && !key.metaKey && /^[a-z]$/i.test(key.key);

export const isLetter = (event: KeyboardEvent): boolean => /^[^ ]$/u.test(event.key) && !hasCommandKey(event);

/** Also for a terminal, whose text field lies in a shadow tree and counts while it has the focus. */
export const isTextField = (element: Element): boolean =>
  (element.shadowRoot?.activeElement ?? element).matches("input, textarea, [contenteditable], [contenteditable] *");

export function isInText(event: Event): boolean {
  const target = event.composedPath()[0];
  return target instanceof Element && isTextField(target);
}
