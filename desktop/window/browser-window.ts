import { randomUUID } from "node:crypto";
import { EventEmitter } from "node:events";
import type Protocol from "devtools-protocol";
import type { BrowserConnection, Session } from "../browser/connection.ts";
import { PageCall } from "../page/page-call.ts";
import { pageScript } from "../page/page-script.ts";
import {
  type AppWindow,
  type Bounds,
  PAGE_ORIGIN,
  type PageRules,
  type Unsubscribe,
  type WindowEvents,
  type WindowOptions,
  type WindowState,
} from "../types.ts";
import { answerFilePaths } from "./file-paths.ts";
import { watchFrames } from "./frame-watch.ts";
import { HangDetector } from "./hang-detector.ts";
import { PageChannel } from "./page-channel.ts";
import { interceptRequests, type RequestRules } from "./requests.ts";
import type { WindowFrame } from "./window-frame.ts";

/** A window that does not change for so long is idle: the user has let go of it. */
const IDLE_MS = 300;
const MAX_POLL_DELAY_MS = 2400;

/** A window of one browser. */
export interface BrowserWindowParts {
  browser: Session;
  connection: BrowserConnection;
  page: Session;
  targetId: string;
  frame: WindowFrame;
  hasSystemFrame: boolean;
  log(message: string): void;
  /** Calls `closePage` as soon as the browser can do without the window. */
  letGo(window: BrowserWindow): void;
}

/** What goes through the window's page target. */
interface PageTools {
  channel: PageChannel;
  filePaths: { expectFiles(): void };
  hangDetector: HangDetector;
  endFrameWatch(): void;
}

export class BrowserWindow implements AppWindow {
  readonly id: number;
  readonly minimumSize: { width: number; height: number };
  readonly #options: WindowOptions;
  readonly #rules: PageRules;
  /** Replaced when the browser has ended and another one shows the window. */
  #parts: BrowserWindowParts;
  #tools: PageTools;
  /** Settles when a browser shows the window, or never will. */
  #isShown = Promise.resolve();
  #onShown = () => {};
  readonly #events = new EventEmitter<WindowEvents>();
  #title: string;
  #url = "";
  #documentContextId = 0;
  /** Counts the documents. Between two documents it is the number of the next. */
  #documentId = 1;
  #hasDocument = false;
  #loaderId = "";
  /** The load whose page the browser has replaced by one of its own, and who waits for that. */
  #replacedLoaderId = "";
  #onReplaced = () => {};
  /** The parts so far of a large message from the page. */
  #unfinished: string[] = [];
  #isDestroyed = false;
  /** While the desktop itself changes the page, no question is asked. */
  #isLeaving = false;
  #hasCrashed = false;
  #geometry: number[] = [];
  /** Where the window was last, and its size, in its normal state. */
  #place: Bounds | undefined;
  #state: WindowState = "normal";
  /** What a window that another browser shows again gets back once its page is there. */
  #formerState: WindowState = "normal";
  /** The browser minimises a large window by way of its normal size, and would bring it back with that. */
  #minimizedFrom: WindowState = "normal";
  #pollTimer: NodeJS.Timeout | undefined;

  constructor(id: number, parts: BrowserWindowParts, options: WindowOptions, rules: PageRules) {
    this.id = id;
    this.#rules = rules;
    this.#options = options;
    this.#parts = parts;
    this.#title = options.title;
    this.minimumSize = { width: options.minWidth ?? 0, height: options.minHeight ?? 0 };
    this.#tools = this.#takePage(parts);
  }

  #takePage(parts: BrowserWindowParts): PageTools {
    const receiverName = `port_${randomUUID().replaceAll("-", "")}`;
    const tools = {
      channel: new PageChannel(parts.page, receiverName),
      filePaths: answerFilePaths(parts.page),
      hangDetector: new HangDetector(parts.page, (isHung) => this.#emit(isHung ? "unresponsive" : "responsive")),
      endFrameWatch: watchFrames(parts.page, parts.connection, () => this.#emit("frameHung")),
    };
    this.#listenToPage(parts);
    this.#preparePage(parts, receiverName);
    return tools;
  }

  get isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  get isHung(): boolean {
    return this.#tools.hangDetector.isHung;
  }

  get url(): string {
    return this.#url;
  }

  get unreadBytes(): number {
    return this.#tools.channel.unreadBytes;
  }

  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): Unsubscribe {
    // The same listener may subscribe several times, and an error in one listener must not stop the others.
    const own = (...args: WindowEvents[Name]) => {
      try {
        listener(...args);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    };
    this.#events.on(name, own as never);
    return () => void this.#events.off(name, own as never);
  }

  async load(path: string): Promise<void> {
    await this.#isShown;
    if (this.#isDestroyed) return;
    const { page } = this.#parts;
    this.#tools.channel.close();
    this.#leaveDocument();
    this.#isLeaving = true;
    const isListening = this.#tools.channel.opened();
    try {
      const navigation = page.send("Page.navigate", { url: PAGE_ORIGIN + path });
      // Only the first page waits for this.
      page.notify("Runtime.runIfWaitingForDebugger");
      const { errorText, loaderId = "" } = await navigation;
      if (!errorText) return await isListening;
      // A page that is loaded before the browser shows its own in place of the failed one can get lost.
      if (errorText !== "net::ERR_ABORTED") await this.#replaced(loaderId);
      this.#emit("loadFailed", errorText);
    } catch (error) {
      if (!this.#isDestroyed) this.#emit("loadFailed", (error as Error).message);
    } finally {
      this.#isLeaving = false;
    }
  }

  async #replaced(loaderId: string): Promise<void> {
    while (this.#replacedLoaderId !== loaderId && !this.#isDestroyed) {
      await new Promise<void>((resolve) => {
        this.#onReplaced = resolve;
      });
    }
  }

  send(text: string, documentId = this.#documentId): void {
    if (!this.#isDestroyed && documentId === this.#documentId) this.#tools.channel.send(text);
  }

  caughtUp(maxBytes = 0): Promise<void> {
    return this.#tools.channel.caughtUp(maxBytes);
  }

  setTitle(title: string): void {
    this.#title = title;
    this.#parts.page.notify("Runtime.evaluate", { expression: `document.title = ${JSON.stringify(title)}` });
  }

  async bounds(): Promise<Bounds> {
    const { state: _, ...bounds } = await this.#frame((frame) => frame.read(), EMPTY_BOUNDS);
    return bounds;
  }

  setBounds(bounds: Partial<Bounds>): Promise<void> {
    return this.#changeFrame((frame) => frame.setBounds(bounds));
  }

  setContentHeight(height: number): Promise<void> {
    return this.#frame((frame) => frame.setContentHeight(height));
  }

  async state(): Promise<WindowState> {
    return (await this.#frame((frame) => frame.read(), EMPTY_BOUNDS)).state;
  }

  minimize(): Promise<void> {
    return this.#changeFrame(async (frame) => {
      const { state } = await frame.read();
      if (state !== "minimized") this.#minimizedFrom = state;
      await frame.setState("minimized");
    });
  }

  maximize(): Promise<void> {
    return this.#changeFrame((frame) => frame.setState("maximized"));
  }

  setFullScreen(isFullScreen: boolean): Promise<void> {
    return this.#changeFrame((frame) => frame.setState(isFullScreen ? "fullscreen" : "normal"));
  }

  restore(): Promise<void> {
    return this.#changeFrame((frame) => frame.setState("normal"));
  }

  async focus(): Promise<void> {
    await this.#changeFrame(async (frame) => {
      if ((await frame.read()).state === "minimized") await frame.setState("normal");
      await this.#parts.browser.send("Target.activateTarget", { targetId: this.#parts.targetId });
    });
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.markClosed();
    this.#parts.letGo(this);
  }

  closePage(): void {
    this.#isLeaving = true;
    this.#parts.browser.notify("Target.closeTarget", { targetId: this.#parts.targetId });
  }

  /** The page's target has gone, or nobody waits for it any more. */
  markClosed(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    this.#leaveTarget();
    this.#onShown();
    queueMicrotask(() => this.#emit("closed"));
  }

  /** The browser has ended, and the next one will show the window again. */
  loseBrowser(): void {
    this.#isShown = new Promise((resolve) => {
      this.#onShown = resolve;
    });
    this.#url = "";
    this.#leaveTarget();
    this.#leaveDocument();
    this.#emit("crashed");
  }

  /** What the next browser has to open. */
  get lastOptions(): WindowOptions {
    if (!this.#place) return this.#options;
    const { x, y, width, height } = this.#place;
    return { ...this.#options, width, height, position: { x, y } };
  }

  showAgain(parts: BrowserWindowParts): void {
    this.#parts = parts;
    if (this.#isDestroyed) {
      parts.letGo(this);
      return;
    }
    this.#tools = this.#takePage(parts);
    this.#geometry = [];
    this.#formerState = this.#state;
    this.#onShown();
  }

  /** Only now is the window surely on the screen. Before that, the system may ignore a change of its state. */
  #restoreState(): void {
    const state = this.#formerState;
    this.#formerState = "normal";
    if (state !== "normal") this.#inBackground((frame) => frame.setState(state));
  }

  #leaveTarget(): void {
    clearTimeout(this.#pollTimer);
    this.#tools.hangDetector.stop();
    this.#tools.endFrameWatch();
    this.#tools.channel.end();
    this.#onReplaced();
  }

  #emit<Name extends keyof WindowEvents>(name: Name, ...args: WindowEvents[Name]): void {
    this.#events.emit(name, ...(args as never));
  }

  async #frame<Value>(work: (frame: WindowFrame) => Promise<Value>, whenDestroyed?: Value): Promise<Value> {
    const { frame, connection } = this.#parts;
    try {
      if (!this.#isDestroyed) return await work(frame);
    } catch (error) {
      if (!this.#isDestroyed && !connection.isClosed) throw error;
    }
    return whenDestroyed as Value;
  }

  async #changeFrame(work: (frame: WindowFrame) => Promise<void>): Promise<void> {
    await this.#frame(work);
    this.#pollFrame();
  }

  /** For work that nobody waits for. It fails only when the browser ends, of which the window tells by itself. */
  #inBackground(work: (frame: WindowFrame) => Promise<void>): void {
    this.#frame(work).catch(() => {});
  }

  #preparePage({ page, targetId, hasSystemFrame, log }: BrowserWindowParts, receiverName: string): void {
    const { bridgeScript, isOwnPage, openOutside } = this.#rules;
    page.notify("Page.enable");
    page.notify("Runtime.enable");
    const bindingName = `binding_${receiverName}`;
    const source = pageScript({ bindingName, receiverName, hasSystemFrame, bridgeScript });
    page.notify("Runtime.addBinding", { name: bindingName });
    const hasBridge = page.send("Page.addScriptToEvaluateOnNewDocument", { source }).catch(() => {});
    const answerRequest: RequestRules["answerRequest"] = (request) => {
      this.#emit("fileRequested");
      return this.#rules.answerRequest({ ...request, windowId: this.id });
    };
    interceptRequests(page, targetId, { answerRequest, isOwnPage, openOutside, log }, hasBridge);
    const color = parseColor(this.#options.backgroundColor ?? "");
    if (color) page.notify("Emulation.setDefaultBackgroundColorOverride", { color });
  }

  #listenToPage({ page, targetId }: BrowserWindowParts): void {
    page.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.auxData?.isDefault && context.auxData.frameId === targetId) this.#documentContextId = context.id;
    });
    page.on("Runtime.bindingCalled", ({ executionContextId, payload }) => {
      if (executionContextId === this.#documentContextId) this.#handleCall(payload[0] ?? "", payload.slice(1));
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id === targetId) this.#loaderId = frame.loaderId;
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === targetId) this.#url = url;
    });
    page.on("Page.loadEventFired", () => {
      if (this.#title) this.setTitle(this.#title);
      // There is nothing to go back to, neither by a key nor by a button of the mouse.
      page.notify("Page.resetNavigationHistory");
      this.#tools.hangDetector.start();
      this.#restoreState();
      if (this.#hasCrashed) void this.#takeKeysAgain();
      this.#hasCrashed = false;
      this.#emit("ready");
    });
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      page.notify("Page.handleJavaScriptDialog", { accept: this.#isLeaving });
      if (type === "beforeunload" && !this.#isLeaving) this.#emit("closeRequested");
    });
    page.on("Inspector.targetCrashed", () => {
      this.#hasCrashed = true;
      this.#tools.hangDetector.stop();
      this.#tools.channel.end();
      this.#leaveDocument();
      this.#emit("crashed");
    });
    page.on("Runtime.consoleAPICalled", ({ type, args }) => {
      const level = type === "warning" || type === "error" || type === "debug" ? type : "info";
      this.#emit("console", level, args.map(describe).join(" "));
    });
    page.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
      this.#emit("console", "error", exception?.description ?? text);
    });
  }

  /** The page that follows a crashed one has the focus of its window, but the browser passes no keys on to it. */
  async #takeKeysAgain(): Promise<void> {
    const { page } = this.#parts;
    const answer = await page.send("Runtime.evaluate", { expression: "document.hasFocus()" }).catch(() => undefined);
    if (answer?.result.value) page.notify("Page.bringToFront");
  }

  #leaveDocument(): void {
    if (!this.#hasDocument) return;
    this.#hasDocument = false;
    this.#documentId++;
    this.#emit("documentGone");
  }

  #handleCall(kind: string, text: string): void {
    if (kind === PageCall.message) {
      const whole = this.#unfinished.length > 0 ? [...this.#unfinished, text].join("") : text;
      this.#unfinished = [];
      // A document that is being left can still speak for a moment.
      if (this.#hasDocument) this.#emit("message", whole, this.#url, this.#documentId);
    } else if (kind === PageCall.messagePart) {
      this.#unfinished.push(text);
    } else if (kind === PageCall.opened) {
      this.#enterDocument(text);
    } else if (kind === PageCall.shape) {
      this.#handleGeometry(text.split(",").map(Number));
    } else if (kind === PageCall.filesNear) {
      this.#tools.filePaths.expectFiles();
    } else if (kind === PageCall.outside) {
      this.#rules.openOutside(text);
    }
  }

  #enterDocument(address: string): void {
    this.#url = address;
    this.#unfinished = [];
    this.#leaveDocument();
    if (address.startsWith(`${PAGE_ORIGIN}/`)) {
      this.#hasDocument = true;
      this.#tools.channel.open(this.#documentContextId);
    } else {
      // The browser's own page, which it shows in place of an answer without a text.
      this.#replacedLoaderId = this.#loaderId;
      this.#onReplaced();
      // `load` reports that by itself.
      if (!this.#isLeaving) {
        this.#tools.channel.end();
        this.#emit("loadFailed", "the page is missing");
      }
    }
    // Until the page has seen an action of the user, the browser closes the window without asking the page.
    this.#parts.page.notify("Runtime.evaluate", { expression: "0", userGesture: true });
  }

  #handleGeometry(shape: number[]): void {
    const [x, y, width = 0, height = 0] = shape;
    const [oldX, oldY, oldWidth, oldHeight] = this.#geometry;
    const isFirst = this.#geometry.length === 0;
    this.#geometry = shape;
    if (!isFirst && (x !== oldX || y !== oldY)) this.#emit("moved");
    if (!isFirst && (width !== oldWidth || height !== oldHeight)) this.#emit("resized");
    this.#pollFrame();
  }

  /**
   * Emits a new state. The page notices a change before the system has named the new state, or not at all when one
   * change follows another quickly. So the window is polled while it is idle, each time after twice as long.
   */
  #pollFrame(pauseMs = IDLE_MS): void {
    clearTimeout(this.#pollTimer);
    if (this.#isDestroyed) return;
    if (pauseMs <= MAX_POLL_DELAY_MS) {
      this.#pollTimer = setTimeout(() => this.#pollFrame(2 * pauseMs), pauseMs);
    }
    this.#inBackground(async (frame) => {
      const { state, ...place } = await frame.read();
      const { width, height } = place;
      if (state === "normal") this.#place = place;
      if (state !== this.#state) {
        // Under X11 the window gets the keys again, but the browser does not pass them on to the page.
        if (this.#state === "minimized") {
          this.#parts.page.notify("Page.bringToFront");
          const formerState = this.#minimizedFrom;
          this.#minimizedFrom = "normal";
          if (state === "normal" && formerState !== "normal") return void (await frame.setState(formerState));
        }
        this.#state = state;
        this.#emit("stateChanged", state);
      }
      const isIdle = pauseMs > IDLE_MS;
      if (isIdle && state === "normal") await this.#enforceMinimumSize(frame, width, height);
    });
  }

  /** The system lets the user drag a window to any size. */
  async #enforceMinimumSize(frame: WindowFrame, width: number, height: number): Promise<void> {
    const smallest = this.minimumSize;
    if (width >= smallest.width && height >= smallest.height) return;
    await frame.setBounds({ width: Math.max(width, smallest.width), height: Math.max(height, smallest.height) });
  }
}

const EMPTY_BOUNDS: Bounds & { state: WindowState } = { x: 0, y: 0, width: 0, height: 0, state: "normal" };

function parseColor(text: string): Protocol.DOM.RGBA | undefined {
  const [r, g, b] =
    /^#(..)(..)(..)$/
      .exec(text)
      ?.slice(1)
      .map((digits) => Number.parseInt(digits, 16)) ?? [];
  return r === undefined || g === undefined || b === undefined ? undefined : { r, g, b };
}

function describe({ value, description, type }: Protocol.Runtime.RemoteObject): string {
  return typeof value === "string" ? value : (description ?? JSON.stringify(value) ?? type);
}
