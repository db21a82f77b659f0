const CONTROLS = "button, a, input, select, textarea, label, [role], [tabindex], [contenteditable]";

/**
 * Lets every dialog be moved by its header, except where the header holds something to press or type into. When the
 * window has become too small for the place of a moved dialog, that goes back to the middle, where it can be scrolled.
 */
export function dragDialogs(): () => void {
  let dragged: { dialog: HTMLElement; offsetX: number; offsetY: number } | null = null;

  function take(event: MouseEvent): void {
    const target = event.target as Element;
    const header = target.closest(".dialog-header");
    const dialog = header?.closest<HTMLElement>(".dialog");
    const control = target.closest(CONTROLS);
    if (!dialog || (control && header?.contains(control))) return;
    const { left, top } = dialog.getBoundingClientRect();
    dragged = { dialog, offsetX: event.clientX - left, offsetY: event.clientY - top };
    Object.assign(dialog.style, { position: "fixed", margin: "0", left: `${left}px`, top: `${top}px` });
    event.preventDefault();
  }

  function move(event: MouseEvent): void {
    if (!dragged) return;
    dragged.dialog.style.left = `${event.clientX - dragged.offsetX}px`;
    dragged.dialog.style.top = `${event.clientY - dragged.offsetY}px`;
  }

  function release(): void {
    dragged = null;
  }

  function bringBack(): void {
    for (const dialog of document.querySelectorAll<HTMLElement>(".dialog")) {
      const { right, bottom } = dialog.getBoundingClientRect();
      const isInside = right <= window.innerWidth && bottom <= window.innerHeight;
      if (dialog.style.position !== "fixed" || isInside) continue;
      Object.assign(dialog.style, { position: "", margin: "", left: "", top: "" });
    }
  }

  // Dialogs keep presses from what lies behind them, so these have to be handled before them.
  const listening = new AbortController();
  const options = { capture: true, signal: listening.signal };
  document.addEventListener("mousedown", take, options);
  document.addEventListener("mousemove", move, options);
  document.addEventListener("mouseup", release, options);
  window.addEventListener("resize", bringBack, options);
  return () => listening.abort();
}
