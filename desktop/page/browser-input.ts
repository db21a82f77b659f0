/** Keeps keys, drops and menus that the page leaves from the browser. Runs in the page and in each of its frames. */
export function keepInputFromBrowser(): void {
  // What follows takes what the page leaves. The page's own listeners come first, however late they were added: each
  // event moves this one to the end.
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

  // A drop that nobody takes would make the browser open the dropped file. Whether one is taken is decided by the last
  // event before it: after a quick movement that is the `dragenter` of the element where it ends.
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
  };
  listenLast("dragenter", refuse);
  listenLast("dragover", refuse);
  listenLast("drop", refuse);
  // The browser's own menu offers to leave, reload and inspect the page.
  listenLast("contextmenu", (event) => event.preventDefault());

  // The browser carries out what the page leaves of its keys. It gets those that edit and move in a text, the developer
  // tools', and none of its many others.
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
        // With Alt a Mac types characters, and so does any keyboard with Ctrl and Alt.
        (altKey && !ctrlKey && (isApple ? /^Arrow(Left|Right)$/ : /^(.|Home|Arrow.*)$/u).test(key));
    // The window's menu key makes the browser send the event for a menu.
    if (isBrowserKey && !(shiftKey && key === "F10")) event.preventDefault();
  };
  listenLast("keydown", swallowBrowserKey);
  // A wheel that has to ask the page first scrolls less smoothly, so it asks only while the zoom key is down.
  const swallowZoom = (event: WheelEvent) => event.ctrlKey && event.preventDefault();
  const watchWheel = (event: Event) => {
    if (event instanceof KeyboardEvent && event.ctrlKey) addEventListener("wheel", swallowZoom, { passive: false });
    else removeEventListener("wheel", swallowZoom);
  };
  for (const name of ["keydown", "keyup", "blur"]) addEventListener(name, watchWheel, true);
}
