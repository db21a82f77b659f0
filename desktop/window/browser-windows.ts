import { setTimeout as sleep } from "node:timers/promises";
import type Protocol from "devtools-protocol";
import { type BrowserProcess, isWindowAddress, windowAddress } from "../browser/browser-process.ts";
import type { Session } from "../browser/connection.ts";
import { fitIntoDisplay, readDisplays } from "../displays.ts";
import { type AppWindow, PAGE_ORIGIN, type PageRules, type WindowOptions } from "../types.ts";
import { BrowserWindow, type BrowserWindowParts } from "./browser-window.ts";
import { readSystemFrame, type SystemFrame } from "./system-frame.ts";
import { WindowFrame } from "./window-frame.ts";

type PermissionType = Protocol.Browser.PermissionType;
type NewPage = Protocol.Target.AttachedToTargetEvent;

const INPUT_TIMEOUT_MS = 300;
const MAX_WINDOW_POLLS = 20;
/** A page that has opened no window by then is busy, and must not open it later. */
const PAGE_OPENS_WINDOW_WITHIN_MS = 1000;
const CLOSE_TIMEOUT_MS = 1500;

let lastWindowId = 0;

/** Brings together what the browser reports about its pages and the windows that the core asked for. */
export class BrowserWindows {
  readonly #browser: BrowserProcess;
  readonly #log: (message: string) => void;
  readonly #windows = new Map<string, BrowserWindow>();
  /** By the address under which the page of a window that is opening shows up. */
  readonly #expected = new Map<string, (target: NewPage) => void>();
  readonly #hasSystemFrame: Promise<boolean>;
  /** Opened in advance: the browser makes its window while the core still loads. */
  #firstPage: Promise<NewPage> | null;
  /** Read with the first window, and the same for all. */
  #systemFrame: Promise<SystemFrame> | undefined;
  /** The browser ends with its last window, so a destroyed one stays on the screen until the next one is there. */
  #lastWindow: BrowserWindow | undefined;
  readonly #onLost: (windows: BrowserWindow[]) => void;
  #isClosing = false;
  #lastAddress = 0;

  /** `onLost` gets the windows that nobody wanted to close and that yet are gone, as a rule because the browser is. */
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
    this.#hasSystemFrame = hasWindowManager(browser.connection.browser);
    this.#firstPage = this.#openPage();
    this.#firstPage.catch(() => {}); // whoever asks for the window gets the failure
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
      // A page that has crashed cannot ask whether its window may close.
      if (window?.hasCrashed && !window.isDestroyed && !this.#isClosing) this.#onLost([window]);
      else window?.markClosed();
    });
    // Every new page waits until its window has prepared it.
    browser.notify("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: "page" }, { exclude: true }],
    });
    browser.notify("Browser.setDownloadBehavior", { behavior: "deny" });
    // Whatever is not named here is refused without a question. Older browsers do not know the last one.
    const permissions = ["clipboardReadWrite", "clipboardSanitizedWrite", "loopbackNetwork"] as PermissionType[];
    browser
      .send("Browser.grantPermissions", { origin: PAGE_ORIGIN, permissions })
      .catch(() =>
        browser.notify("Browser.grantPermissions", { origin: PAGE_ORIGIN, permissions: permissions.slice(0, 2) }),
      );
  }

  async open(options: WindowOptions, rules: PageRules): Promise<AppWindow> {
    const { sessionId, parts } = await this.#openParts(options);
    const window = new BrowserWindow(++lastWindowId, parts, options, rules);
    this.#windows.set(sessionId, window);
    this.#closeLastWindow();
    return window;
  }

  /** Shows a window whose browser has ended. */
  async showAgain(window: BrowserWindow): Promise<void> {
    const { sessionId, parts } = await this.#openParts(window.lastOptions);
    this.#windows.set(sessionId, window);
    this.#closeLastWindow();
    window.showAgain(parts);
  }

  async #openParts(options: WindowOptions): Promise<{ sessionId: string; parts: BrowserWindowParts }> {
    const opening = this.#firstPage ?? this.#openPage(options);
    this.#firstPage = null;
    const { sessionId, targetInfo } = await opening;
    const { connection, displayServer } = this.#browser;
    const { browser } = connection;
    const { targetId } = targetInfo;
    const page = connection.session(sessionId);
    const [{ windowId, bounds }, displays] = await Promise.all([
      browser.send("Browser.getWindowForTarget", { targetId }),
      readDisplays(page),
    ]);
    this.#systemFrame ??= this.#hasSystemFrame.then((hasFrame) => readSystemFrame(hasFrame, displayServer));
    const frame = new WindowFrame(browser, windowId, this.#systemFrame, displayServer !== "wayland");
    const { left: x = 0, top: y = 0 } = bounds;
    const { width, height, position } = options;
    frame.place(fitIntoDisplay({ x, y, width, height, ...position }, displays));
    const hasSystemFrame = await this.#hasSystemFrame;
    if (connection.isClosed) throw new Error("the browser has ended");
    const letGo = (closed: BrowserWindow) => this.#letGo(closed);
    return { sessionId, parts: { browser, connection, page, targetId, frame, hasSystemFrame, log: this.#log, letGo } };
  }

  #letGo(window: BrowserWindow): void {
    if (this.all.length > 0 || this.#isClosing) window.closePage();
    else this.#lastWindow = window;
  }

  #closeLastWindow(): void {
    this.#lastWindow?.closePage();
    this.#lastWindow = undefined;
  }

  /** Lends a page for work that concerns no window: the preferred or another open one, or else the first in advance. */
  async withPage<Value>(work: (page: Session) => Promise<Value>, preferred?: AppWindow): Promise<Value> {
    const sessionId = this.#findPage(preferred) ?? (await this.#firstPage)?.sessionId;
    if (!sessionId) throw new Error("no window can do this");
    return work(this.#browser.connection.session(sessionId));
  }

  /**
   * Settles when each page has handled what the user did there, such as a copy that is pasted in another window at once.
   * A busy page is not waited for.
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

  /** Gives its session id. */
  #findPage(preferred?: AppWindow): string | undefined {
    const isThere = (window: BrowserWindow) => !window.isDestroyed || window === this.#lastWindow;
    const usable = [...this.#windows].filter(([, window]) => isThere(window) && !window.isHung && window.url);
    return (usable.find(([, window]) => window === preferred) ?? usable[0])?.[0];
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    for (const window of this.#windows.values()) window.destroy();
    this.#closeLastWindow();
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
   * Fails when the browser opens no window though it has been asked to. Answers count, not time alone: on a busy machine
   * the browser can take a minute to start, and its window comes all the same.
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
    // The page's own scripts cannot open windows from its main frame. One that we have opened has no address yet.
    const isOpenedByUs = openerId !== undefined && openerFrameId === openerId;
    const address = isOpenedByUs ? [...this.#expected.keys()].find(isWindowAddress) : url;
    const expected = this.#expected.get(address ?? "");
    const page = this.#browser.connection.session(sessionId);
    if (expected) {
      // The first page may have begun to load its address, which nobody answers yet.
      if (!target.waitingForDebugger) page.notify("Page.stopLoading");
      this.#expected.delete(address ?? "");
      expected(target);
      return;
    }
    page.notify("Runtime.runIfWaitingForDebugger");
    // A window that came too late has been replaced by another. And until our page is there to take them, the browser
    // carries out its own keys: Ctrl+N would leave an empty browser window. Its developer tools are left alone.
    const { browser } = this.#browser.connection;
    const isUnwanted = openerId || isWindowAddress(url) || /^(chrome|edge):/.test(url);
    if (isUnwanted) browser.notify("Target.closeTarget", { targetId: targetInfo.targetId });
    else browser.notify("Target.detachFromTarget", { sessionId });
  }
}

/**
 * Opens an application window from one that is there, which takes a sixth of the time of a second start of the browser.
 * The page has no function for it any more, so it is called in a world beside that of the page's scripts.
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

/** Under X11 the window manager draws the frames. The browser reports its number, which is 23 when none runs. */
async function hasWindowManager(browser: Session): Promise<boolean> {
  try {
    const { histogram } = await browser.send("Browser.getHistogram", { name: "Linux.WindowManager" });
    return histogram.buckets.every(({ low }) => low !== 23);
  } catch {
    return false; // another system, where the browser draws the frame itself
  }
}
