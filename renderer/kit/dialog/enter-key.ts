/**
 * Keeps one press of Enter to the control on which it began. A dialog that opens or closes moves the focus while the
 * key is still down, and the control there would take the rest of the press as its own: a question would be asked and
 * answered by the same key. The function returned ends it.
 */
export function guardEnterKey(): () => void {
  let pressedOn: EventTarget | null = null;
  const begin = (event: KeyboardEvent) => {
    if (!event.repeat) pressedOn = event.target;
  };
  const handleKeyPress = (event: KeyboardEvent) => {
    if (event.key === "Enter" && event.target !== pressedOn) event.preventDefault();
  };
  document.addEventListener("keydown", begin, true);
  document.addEventListener("keypress", handleKeyPress, true);
  return () => {
    document.removeEventListener("keydown", begin, true);
    document.removeEventListener("keypress", handleKeyPress, true);
  };
}
