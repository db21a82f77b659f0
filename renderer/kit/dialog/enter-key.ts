/**
 * Keeps one press of Enter to the control on which it began. A dialog that opens or closes moves the focus while the
 * key is still down, and the control there would take the rest of the press as its own: a question would be asked and
 * answered by the same key. The function returned ends it.
 */
export function guardEnterKey(): () => void {
  let pressedOn: EventTarget | null = null;
  const guard = (event: KeyboardEvent) => {
    if (event.type === "keydown" && !event.repeat) pressedOn = event.target;
    if (event.key !== "Enter" || event.target === pressedOn) return;
    event.preventDefault();
    // A terminal takes a cancelled key too, and would run what is typed on its line.
    event.stopPropagation();
  };
  document.addEventListener("keydown", guard, true);
  document.addEventListener("keypress", guard, true);
  return () => {
    document.removeEventListener("keydown", guard, true);
    document.removeEventListener("keypress", guard, true);
  };
}
