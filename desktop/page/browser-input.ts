/**
 * Keeps the browser from acting on keys, drops and context menus that the page does not handle. Runs in the page and in
 * each of its frames.
 */
export function keepInputFromBrowser(): void {
  // Calls the listener after all of the page's own, so that it sees whether they have called `preventDefault`. The page
  // may add listeners at any time, so each event first moves this one to the end.
  const listenLast = <Name extends "keydown" | "contextmenu" | "dragenter" | "dragover" | "drop">(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ) => {
    const goLast = () => {
      removeEventListener(name, listener);
      addEventListener(name, listener);
    };
    addEventListener(name, goLast, true);
  };

  /** A text field takes a dropped text by itself. */
  const isTextForField = ({ target, dataTransfer }: DragEvent) => {
    const element = target instanceof Element ? target : (target as Node).parentElement;
    return !dataTransfer?.types.includes("Files") && Boolean(element?.closest(":read-write"));
  };
  // The browser opens a dropped file that the page has not accepted. The last event before the drop decides about that.
  // After a quick movement it is the `dragenter` of the element under the pointer, not a `dragover`.
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented || isTextForField(event)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
  };
  listenLast("dragenter", refuse);
  listenLast("dragover", refuse);
  listenLast("drop", refuse);
  // The browser's own context menu would let the user leave, reload or inspect the page.
  listenLast("contextmenu", (event) => event.preventDefault());

  // The browser acts on its many shortcuts unless the page calls `preventDefault`. Only those for editing text, moving
  // the cursor, full screen and the developer tools are let through.
  const isApple = navigator.platform.startsWith("Mac");
  const belongsToText = ({ key, shiftKey }: KeyboardEvent) =>
    key.length === 1 ? (shiftKey ? /[vzi]/i : /[acvxyz]/i).test(key) : !/^(Tab|F\d+|Page.*)$/.test(key);
  const swallowBrowserKey = (event: KeyboardEvent) => {
    const { key, altKey, ctrlKey, shiftKey } = event;
    const isCommand = (isApple ? event.metaKey : ctrlKey) && !altKey;
    const isBrowserKey = isCommand
      ? !belongsToText(event) || (shiftKey && key === "Delete")
      : /^(F([1-9]|10)|Browser.*)$/.test(key) ||
        (shiftKey && key === "Escape") ||
        // Alt on a Mac, and Ctrl+Alt on other systems, are used to type special characters.
        (altKey && !ctrlKey && (isApple ? /^Arrow(Left|Right)$/ : /^(.|Home|Arrow.*)$/u).test(key));
    // Shift+F10 opens the context menu: the browser turns it into a `contextmenu` event.
    if (isBrowserKey && !(shiftKey && key === "F10")) event.preventDefault();
  };
  listenLast("keydown", swallowBrowserKey);
  // While a page has a wheel listener that may call `preventDefault`, the browser waits for it before each scroll,
  // which is less smooth. So the listener exists only while Ctrl is held down.
  const swallowZoom = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  const watchWheel = (event: Event) => {
    if (event instanceof KeyboardEvent && event.ctrlKey) addEventListener("wheel", swallowZoom, { passive: false });
    else removeEventListener("wheel", swallowZoom);
  };
  for (const name of ["keydown", "keyup", "blur"]) addEventListener(name, watchWheel, true);
}
