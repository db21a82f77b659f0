import { setTimeout as sleep } from "node:timers/promises";
import type Protocol from "devtools-protocol";
import { type BrowserProcess, isWindowAddress, windowAddress } from "../browser/browser-process.ts";
import type { Session } from "../browser/connection.ts";
import { fitIntoDisplay, readDisplays } from "../displays.ts";
import { type AppWindow, PAGE_ORIGIN, type PageRules, type WindowOptions } from "../types.ts";
import { BrowserWindow, type BrowserWindowParts } from "./browser-window.ts";
import { WindowFrame } from "./window-frame.ts";

type PermissionType = Protocol.Browser.PermissionType;
type NewPage = Protocol.Target.AttachedToTargetEvent;

const INPUT_TIMEOUT_MS = 300;
const MAX_WINDOW_POLLS = 20;
/**
 * If a page has not opened a requested window in this time, it is busy. The window is then opened in another way, and
 * the page must not open it later as well.
 */
const PAGE_OPENS_WINDOW_WITHIN_MS = 1000;
const CLOSE_TIMEOUT_MS = 1500;

let lastWindowId = 0;

/**
 * The windows of one browser. Matches the pages that the browser reports with the windows that the core has requested.
 */
export class BrowserWindows {
  readonly #browser: BrowserProcess;
  readonly #log: (message: string) => void;
  /** By the id of the DevTools session of their page. */
  readonly #windows = new Map<string, BrowserWindow>();
  /** The callbacks that wait for the page of a new window, by the address that the page is opened with. */
  readonly #expected = new Map<string, (target: NewPage) => void>();
  #hasSystemFrame: Promise<boolean>;
  /** The page of the first window, opened in advance while the core is still loading. Null once a window uses it. */
  #firstPage: Promise<NewPage> | null;
  /**
   * A destroyed window whose page is still open, because the browser would end with its last window. It is closed when
   * another window has opened.
   */
  #destroyedLastWindow: BrowserWindow | undefined;
  readonly #onLost: (windows: BrowserWindow[]) => void;
  #isClosing = false;
  #lastAddress = 0;

  /**
   * `onLost` receives the windows that have gone without being closed by the core, usually because the browser has
   * ended.
   */
  constructor(browser: BrowserProcess, log: (message: string) => void, onLost: (windows: BrowserWindow[]) => void) {
    this.#browser = browser;
    this.#log = log;
    this.#onLost = onLost;
    void browser.ended.then(() => {
      const lost = [...this.#windows.values()].filter((window) => !window.isDestroyed);
      this.#windows.clear();
      if (!this.#isClosing) return onLost(lost);
      for (const window of lost) window.markClosed();
    });
    this.#prepareBrowser();
    this.#hasSystemFrame = drawsFrames(browser);
    void this.#awaitFrames();
    this.#firstPage = this.#openPage();
    this.#firstPage.catch(() => {}); // reported to the caller that opens the first window
  }

  get hasEnded(): boolean {
    return this.#browser.connection.isClosed;
  }

  get all(): readonly AppWindow[] {
    return [...this.#windows.values()].filter((window) => !window.isDestroyed);
  }

  #prepareBrowser(): void {
    const { browser } = this.#browser.connection;
    browser.on("Target.attachedToTarget", (target) => this.#receivePage(target));
    browser.on("Target.detachedFromTarget", ({ sessionId }) => {
      const window = this.#windows.get(sessionId);
      this.#windows.delete(sessionId);
      this.#browser.connection.forget(sessionId);
      if (!window || window.isDestroyed) return;
      if (this.#isClosing) return window.markClosed();
      // Only the core closes a window. The browser does so without asking if the page has crashed or is not there yet,
      // and its own question may take a key that was meant for the page. So the window is shown again, and the core is
      // told what the user wanted.
      const isUsersWish = !window.hasCrashed;
      this.#onLost([window]);
      if (isUsersWish) window.emit("closeRequested");
    });
    // Each new page is paused until its window has prepared it.
    browser.notify("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }, { exclude: true }],
    });
    browser.notify("Browser.setDownloadBehavior", { behavior: "deny" });
    // All other permissions are refused without asking the user. Older browsers do not know the last one, and reject
    // the whole command because of it.
    const permissions = ["clipboardReadWrite", "clipboardSanitizedWrite", "loopbackNetwork"] as PermissionType[];
    browser
      .send("Browser.grantPermissions", { origin: PAGE_ORIGIN, permissions })
      .catch(() =>
        browser.notify("Browser.grantPermissions", { origin: PAGE_ORIGIN, permissions: permissions.slice(0, 2) }),
      );
  }

  /** The window manager may start later than the program, as it does in some sessions. */
  async #awaitFrames(): Promise<void> {
    const { displayServer } = this.#browser;
    if ((await this.#hasSystemFrame) || !displayServer?.framed) return;
    await displayServer.framed();
    this.#hasSystemFrame = Promise.resolve(true);
    for (const window of this.#windows.values()) window.noteSystemFrame();
  }

  async open(options: WindowOptions, rules: PageRules): Promise<AppWindow> {
    const { sessionId, parts } = await this.#openParts(options);
    const window = new BrowserWindow(++lastWindowId, parts, options, rules);
    this.#windows.set(sessionId, window);
    this.#closeDestroyedLastWindow();
    return window;
  }

  /** Shows a window whose browser has ended. */
  async showAgain(window: BrowserWindow): Promise<void> {
    const { sessionId, parts } = await this.#openParts(window.lastOptions);
    this.#windows.set(sessionId, window);
    this.#closeDestroyedLastWindow();
    window.showAgain(parts);
  }

  async #openParts(options: WindowOptions): Promise<{ sessionId: string; parts: BrowserWindowParts }> {
    const opening = this.#firstPage ?? this.#openPage(options);
    this.#firstPage = null;
    const { sessionId, targetInfo } = await opening;
    const { connection } = this.#browser;
    const { browser } = connection;
    const { targetId } = targetInfo;
    const page = connection.session(sessionId);
    const [{ windowId, bounds }, displays] = await Promise.all([
      browser.send("Browser.getWindowForTarget", { targetId }),
      readDisplays(page),
    ]);
    const hasSystemFrame = await this.#hasSystemFrame;
    const frame = new WindowFrame(this.#browser, windowId, hasSystemFrame);
    frame.scale = displays[0]?.scale ?? 1;
    const { left: x = 0, top: y = 0 } = bounds;
    const { width, height, position } = options;
    const place = fitIntoDisplay({ x, y, width, height, ...position }, displays);
    frame.place(place);
    if (connection.isClosed) throw new Error("the browser has ended");
    const release = (closed: BrowserWindow) => this.#release(closed);
    return {
      sessionId,
      parts: { browser, connection, page, targetId, frame, place, displays, hasSystemFrame, log: this.#log, release },
    };
  }

  #release(window: BrowserWindow): void {
    if (this.all.length > 0 || this.#isClosing) window.closePage();
    else this.#destroyedLastWindow = window;
  }

  #closeDestroyedLastWindow(): void {
    this.#destroyedLastWindow?.closePage();
    this.#destroyedLastWindow = undefined;
  }

  /**
   * Runs work that needs a page, but not a particular one: in the preferred window, or else in another one, or else in
   * the page that was opened in advance.
   */
  async withPage<Value>(work: (page: Session) => Promise<Value>, preferred?: AppWindow): Promise<Value> {
    const sessionId = this.#findPage(preferred) ?? (await this.#firstPage)?.sessionId;
    if (!sessionId) throw new Error("no window can do this");
    return work(this.#browser.connection.session(sessionId));
  }

  /**
   * Completes when each page has handled the input that it has received. The user may copy a text in one window and
   * paste it in another at once. A busy page is waited for only briefly.
   */
  async handledInput(): Promise<void> {
    const answers = [...this.#windows.keys()].map((sessionId) =>
      this.#browser.connection
        .session(sessionId)
        .send("Runtime.evaluate", { expression: "0" })
        .catch(() => {}),
    );
    await Promise.race([Promise.all(answers), sleep(INPUT_TIMEOUT_MS)]);
  }

  /** Returns the session id of a page that can run scripts, preferably that of the given window. */
  #findPage(preferred?: AppWindow): string | undefined {
    const isThere = (window: BrowserWindow) => !window.isDestroyed || window === this.#destroyedLastWindow;
    const usable = [...this.#windows].filter(([, window]) => isThere(window) && !window.isHung && window.url);
    return (usable.find(([, window]) => window === preferred) ?? usable[0])?.[0];
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    for (const window of this.#windows.values()) window.destroy();
    this.#closeDestroyedLastWindow();
    this.#browser.connection.browser.notify("Browser.close");
    const timer = setTimeout(() => this.#browser.kill(), CLOSE_TIMEOUT_MS);
    await this.#browser.ended;
    clearTimeout(timer);
  }

  async #openPage(options?: WindowOptions): Promise<NewPage> {
    const address = windowAddress(++this.#lastAddress);
    const open = async () => {
      const opener = this.#findPage(options?.opener);
      if (opener && options) {
        openWindowFrom(this.#browser.connection.session(opener), address, options).catch((error) =>
          this.#log(error.message),
        );
        await sleep(PAGE_OPENS_WINDOW_WITHIN_MS);
        if (!this.#expected.has(address)) return;
      }
      await this.#browser.openWindow(address);
    };
    return await this.#expectPage(address, open);
  }

  async #expectPage(address: string, open: () => Promise<void>): Promise<NewPage> {
    const opened = new Promise<NewPage>((resolve) => {
      this.#expected.set(address, resolve);
    });
    const ended = this.#browser.ended.then(() => {
      throw new Error("the browser has ended");
    });
    try {
      return await Promise.race([opened, ended, open().then(() => this.#failIfNoWindow(address))]);
    } finally {
      this.#expected.delete(address);
    }
  }

  /**
   * Fails if the browser does not open a requested window although it answers other commands. A timeout alone would be
   * wrong: on a busy machine the browser can take a minute to start, and still open the window.
   */
  async #failIfNoWindow(address: string): Promise<never> {
    for (let poll = 0; poll < MAX_WINDOW_POLLS && this.#expected.has(address); poll++) {
      await sleep(1000);
      await this.#browser.connection.browser.send("Browser.getVersion");
    }
    throw new Error("the browser opened no window");
  }

  #receivePage(target: NewPage): void {
    const { sessionId, targetInfo } = target;
    const { url, openerId, openerFrameId } = targetInfo;
    // The scripts of our pages cannot open windows, so a page opened from a main frame was requested by
    // `openWindowFrom`. Such a page has no address yet, and is assigned to the first window that is still expected.
    const isOpenedByUs = openerId !== undefined && openerFrameId === openerId;
    const address = isOpenedByUs ? [...this.#expected.keys()].find(isWindowAddress) : url;
    const expected = this.#expected.get(address ?? "");
    const page = this.#browser.connection.session(sessionId);
    if (expected) {
      // The page may already be loading its address, but its window does not answer requests yet.
      if (!target.waitingForDebugger) page.notify("Page.stopLoading");
      this.#expected.delete(address ?? "");
      expected(target);
      return;
    }
    page.notify("Runtime.runIfWaitingForDebugger");
    // The core has not requested this page, or no longer waits for it because it has opened another one instead. It may
    // also come from a browser shortcut such as Ctrl+N, which works until our own page is there to block it. The
    // browser's developer tools are neither, and stay open.
    const { browser } = this.#browser.connection;
    const isUnwanted = openerId || isWindowAddress(url) || /^(chrome|edge):/.test(url);
    if (isUnwanted) browser.notify("Target.closeTarget", { targetId: targetInfo.targetId });
    else browser.notify("Target.detachFromTarget", { sessionId });
  }
}

/**
 * Opens a window with `open` in an existing page, which takes a sixth of the time of starting the browser a second
 * time. The page's own `open` has been replaced, so the original is called in an isolated world.
 */
async function openWindowFrom(page: Session, address: string, options: WindowOptions): Promise<void> {
  const { width, height, position } = options;
  const deadline = Date.now() + PAGE_OPENS_WINDOW_WITHIN_MS;
  const { frameTree } = await page.send("Page.getFrameTree");
  const world = await page.send("Page.createIsolatedWorld", { frameId: frameTree.frame.id, worldName: "new window" });
  const place = position ? `,left=${position.x},top=${position.y}` : "";
  const features = `popup,noopener,width=${width},height=${height}${place}`;
  await page.send("Runtime.evaluate", {
    expression: `void (Date.now() < ${deadline} && open("${address}", "", "${features}"))`,
    contextId: world.executionContextId,
    userGesture: true,
  });
}

/**
 * Whether the system draws the frames of the windows. Under X11 a window manager does, which the browser reports as a
 * number. That is 23 if there is none. Under Wayland only KDE's frames have buttons: elsewhere the browser draws the
 * frame itself, or there is none, as in tiling compositors.
 */
async function drawsFrames({ connection, displayServer }: BrowserProcess): Promise<boolean> {
  if (displayServer?.kind === "wayland") return process.env.XDG_CURRENT_DESKTOP === "KDE";
  try {
    const { histogram } = await connection.browser.send("Browser.getHistogram", { name: "Linux.WindowManager" });
    return histogram.buckets.every(({ low }) => low !== 23);
  } catch {
    return false; // another system, where the browser draws the frame itself
  }
}
