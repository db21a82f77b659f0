import type { PagePort } from "../types.ts";
import type { LocalFile } from "../window/file-paths.ts";

/** What a page tells the desktop: the first letter of each call of the binding. */
export const PageCall = {
  opened: "o",
  message: "m",
  messagePart: "p",
  shape: "s",
  filesNear: "f",
  outside: "x",
} as const;

/** `desktop` takes one text per call; `receiverName` is the global under which the desktop finds this port. */
type OpenPort = (
  calls: typeof PageCall,
  desktop: (text: string) => void,
  receiverName: string,
  hasSystemFrame: boolean,
  bridge: (port: PagePort) => void,
) => void;

/** This function's text runs in each page before the page's own scripts, so it uses nothing from outside itself. */
export const openPort: OpenPort = (calls, desktop, receiverName, hasSystemFrame, bridge) => {
  const PART_LENGTH = 256 * 1024;
  const IDLE_POLL_MS = 250;
  const MOVING_POLL_MS = 60;

  const waiting: string[] = [];
  let listener: PagePort["onMessage"] = null;
  const deliver = (text: string) => {
    if (!listener) return void waiting.push(text);
    try {
      listener(text);
    } catch (error) {
      // One message that cannot be handled must not cost the others that came with it.
      reportError(error);
    }
  };

  /** The files of the last drop or choice, until the page asks for a path. */
  let offered: File[] = [];
  const paths = new WeakMap<File, string>();
  const remember = (file: File, answer: LocalFile | null) => {
    paths.set(file, answer?.path ?? "");
    if (!answer) return;
    // The browser would look at the disk each time that the page reads the size, and knows folders only during a drop.
    Object.defineProperty(file, "size", { value: answer.size });
    if (answer.isDirectory) Object.defineProperty(file, "type", { value: "inode/directory" });
  };

  const port: PagePort = {
    send(text) {
      let start = 0;
      while (text.length - start > PART_LENGTH) {
        // Half a character would not survive the way.
        const isCut = /[\uD800-\uDBFF]/.test(text[start + PART_LENGTH - 1] ?? "");
        const end = start + PART_LENGTH - (isCut ? 1 : 0);
        desktop(calls.messagePart + text.slice(start, end));
        start = end;
      }
      desktop(calls.message + text.slice(start));
    },
    get onMessage() {
      return listener;
    },
    set onMessage(next) {
      listener = next;
      if (next) for (const text of waiting.splice(0)) deliver(text);
    },
    pathForFile(file) {
      if (!paths.has(file)) {
        // Each stop costs milliseconds, so one answers for all the files that came together.
        const asked = { files: offered.includes(file) ? offered : [file], answers: [] as (LocalFile | null)[] };
        offered = [];
        // The desktop is attached as a debugger while files are near: it fills in the answers and lets the page go on.
        // biome-ignore lint/suspicious/noDebugger: no other way gives the path before this function returns
        debugger;
        for (const [index, answer] of asked.answers.entries()) remember(asked.files[index] as File, answer);
      }
      return paths.get(file) ?? "";
    },
  };

  let unfinished = "";
  Object.defineProperty(window, receiverName, {
    value: (texts: (string | (() => void))[], isLastUnfinished: boolean) => {
      texts.forEach((sent, index) => {
        // A long text comes as the comment in a function.
        const text = typeof sent === "string" ? sent : String(sent).slice("()=>{/*:".length, -"*/}".length);
        const whole = unfinished + text;
        const isUnfinished = isLastUnfinished && index === texts.length - 1;
        unfinished = isUnfinished ? whole : "";
        if (!isUnfinished) deliver(whole);
      });
    },
  });

  // No event tells a page that its window moves.
  let shape = "";
  let pollTimer = 0;
  const pollGeometry = () => {
    clearTimeout(pollTimer);
    const current = [screenX, screenY, outerWidth, outerHeight].join();
    // A new document does not know its window at once.
    const hasChanged = outerWidth > 0 && current !== shape;
    if (hasChanged) desktop(calls.shape + current);
    shape = current;
    if (document.hidden && !hasChanged && outerWidth > 0) return;
    pollTimer = setTimeout(pollGeometry, hasChanged ? MOVING_POLL_MS : IDLE_POLL_MS) as unknown as number;
  };
  addEventListener("resize", pollGeometry);
  document.addEventListener("visibilitychange", () => {
    desktop(calls.shape + shape);
    pollGeometry();
  });

  // A page tells by its outer size whether there is a frame, and some browsers leave the system's frame out of it.
  const readOuterHeight = Object.getOwnPropertyDescriptor(window, "outerHeight")?.get;
  if (hasSystemFrame && readOuterHeight) {
    const fullScreen = matchMedia("(display-mode: fullscreen)");
    const get = () => Math.max(readOuterHeight.call(window), innerHeight + (fullScreen.matches ? 0 : 1));
    Object.defineProperty(window, "outerHeight", { get });
  }

  // Files come by a drop or by a file chooser. Either is announced by an earlier event.
  const onFilesNear = () => desktop(calls.filesNear);
  addEventListener("dragenter", (event) => event.dataTransfer?.types.includes("Files") && onFilesNear(), true);
  addEventListener("click", (event) => (event.target as HTMLInputElement).type === "file" && onFilesNear(), true);
  // A chooser that is no part of the document sends its click to nobody.
  HTMLInputElement.prototype.click = function () {
    if (this.type === "file") onFilesNear();
    HTMLElement.prototype.click.call(this);
  };
  const offer = (files: FileList | null | undefined) => {
    offered = [...(files ?? [])];
  };
  addEventListener("drop", (event) => offer(event.dataTransfer?.files), true);
  addEventListener("change", ({ target }) => target instanceof HTMLInputElement && offer(target.files), true);

  // What follows takes what the page leaves. The page's own listeners come first, however late they were added: each
  // event moves this one to the end.
  const listenLast = <Name extends "keydown" | "contextmenu" | "dragover" | "drop">(
    name: Name,
    listener: (event: WindowEventMap[Name]) => void,
  ) => {
    const goLast = () => {
      removeEventListener(name, listener);
      addEventListener(name, listener);
    };
    addEventListener(name, goLast, true);
  };

  // A drop that nobody takes would make the browser leave the page for the dropped file.
  const refuse = (event: DragEvent) => {
    if (event.defaultPrevented) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
  };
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

  // Closing raises a question that the desktop answers; leaving for another page of ours needs none.
  let isLeaving = false;
  addEventListener("beforeunload", (event) => {
    if (!isLeaving) event.preventDefault();
  });
  navigation.addEventListener("navigate", (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument) return;
    if (URL.parse(url)?.origin === location.origin) {
      isLeaving = true;
      setTimeout(() => {
        isLeaving = false;
      });
    } else if (event.cancelable) {
      event.preventDefault();
      desktop(calls.outside + url);
    }
  });
  window.open = (address) => {
    desktop(calls.outside + (URL.parse(String(address ?? ""), location.href)?.href ?? ""));
    return null;
  };
  const onLink = (event: MouseEvent) => {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented) return;
    const wantsWindow =
      event.button === 1 ||
      event.ctrlKey ||
      event.metaKey ||
      event.shiftKey ||
      /^(?!_self|_top|_parent)./i.test(link.target);
    if (!wantsWindow) return;
    event.preventDefault();
    desktop(calls.outside + link.href);
  };
  addEventListener("click", onLink);
  addEventListener("auxclick", onLink);

  desktop(calls.opened + location.href);
  pollGeometry();
  bridge(port);
};
