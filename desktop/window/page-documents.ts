import type Protocol from "devtools-protocol";
import type { BrowserConnection, Session } from "../browser/connection.ts";
import { countSystemFrame } from "../page/geometry.ts";
import { PageCall } from "../page/page-call.ts";
import { pageScript } from "../page/page-script.ts";
import { PAGE_ORIGIN, type PageRules, type WindowEvents, type WindowOptions } from "../types.ts";
import { tellFilePaths } from "./file-paths.ts";
import { watchFrames } from "./frame-watch.ts";
import { HangDetector } from "./hang-detector.ts";
import { PageChannel } from "./page-channel.ts";
import { interceptRequests, type RequestRules } from "./requests.ts";

/** A page of the browser. It shows one document after another. */
export interface PageTarget {
  connection: BrowserConnection;
  page: Session;
  targetId: string;
  hasSystemFrame: boolean;
  log(message: string): void;
}

export interface PageOwner {
  readonly id: number;
  readonly title: string;
  readonly options: WindowOptions;
  readonly rules: PageRules;
  emit<Name extends keyof WindowEvents>(name: Name, ...args: WindowEvents[Name]): void;
  /** Called when the window's position or size has changed. */
  noteGeometry(geometry: number[]): void;
}

const COUNT_SYSTEM_FRAME = `if (globalThis === top) (${countSystemFrame})()`;

/** Loads documents into one page of the browser, and connects each of them with the core. */
export class PageDocuments {
  readonly #page: Session;
  readonly #targetId: string;
  readonly #owner: PageOwner;
  readonly #channel: PageChannel;
  readonly #filesName: string;
  readonly #hangDetector: HangDetector;
  readonly #endFrameWatch: () => void;
  #url = "";
  #contextId = 0;
  /** The number of the window's current document or, while there is none, of its next one. */
  #documentId: number;
  #hasDocument = false;
  #loaderId = "";
  /** The last load that has ended with an error page of the browser, and the callback that waits for it. */
  #errorPageLoaderId = "";
  #onErrorPage = () => {};
  /** The parts so far of a large message from the page. */
  #unfinished: string[] = [];
  /** True while the desktop itself loads another document or closes the window. The user is not asked then. */
  #mayUnload = false;
  /** The navigation of the whole page that has started, and has neither brought another document nor been given up. */
  #navigation: Protocol.Page.FrameStartedNavigatingEvent | undefined;
  #hasCrashed: boolean;
  #isGone = false;

  /** `lost` are the documents of the page that this one replaces, because the browser has ended or has closed it. */
  constructor(target: PageTarget, owner: PageOwner, lost?: PageDocuments) {
    const { page, targetId, connection } = target;
    const receiverName = `port_${crypto.randomUUID().replaceAll("-", "")}`;
    this.#page = page;
    this.#targetId = targetId;
    this.#owner = owner;
    this.#documentId = lost?.documentId ?? 1;
    this.#hasCrashed = lost !== undefined;
    this.#channel = new PageChannel(page, receiverName);
    this.#filesName = `files_${receiverName}`;
    this.#hangDetector = new HangDetector(page, (isHung) => owner.emit(isHung ? "unresponsive" : "responsive"));
    this.#endFrameWatch = watchFrames(page, connection, () => owner.emit("frameHung"));
    this.#listen();
    this.#prepare(target, receiverName);
  }

  get url(): string {
    return this.#url;
  }

  get documentId(): number {
    return this.#documentId;
  }

  get isHung(): boolean {
    return this.#hangDetector.isHung;
  }

  /** Whether the page or its browser has crashed, and no other document has been loaded since. */
  get hasCrashed(): boolean {
    return this.#hasCrashed;
  }

  get unreadBytes(): number {
    return this.#channel.unreadBytes;
  }

  caughtUp(maxBytes: number): Promise<void> {
    return this.#channel.caughtUp(maxBytes);
  }

  send(text: string, documentId = this.#documentId): void {
    if (!this.#isGone && documentId === this.#documentId) this.#channel.send(text);
  }

  async load(path: string): Promise<void> {
    this.#channel.close();
    this.#endDocument();
    this.#mayUnload = true;
    const isListening = this.#channel.opened();
    try {
      const navigation = this.#page.send("Page.navigate", { url: PAGE_ORIGIN + path });
      // A new page is paused until it receives this command. On later loads it has no effect.
      this.#page.notify("Runtime.runIfWaitingForDebugger");
      const { errorText, loaderId = "" } = await navigation;
      if (!errorText) return await isListening;
      // Another document that is loaded before the browser has shown its error page might never appear.
      if (errorText !== "net::ERR_ABORTED") await this.#errorPageShown(loaderId);
      this.#owner.emit("loadFailed", errorText);
    } catch (error) {
      if (!this.#isGone) this.#owner.emit("loadFailed", (error as Error).message);
    } finally {
      this.#mayUnload = false;
    }
  }

  showTitle(): void {
    this.#page.notify("Runtime.evaluate", { expression: `document.title = ${JSON.stringify(this.#owner.title)}` });
  }

  /**
   * Passes the keyboard focus of the window on to the page. Under X11 the browser does not do that by itself after the
   * window was minimised.
   */
  focusPage(): void {
    this.#page.notify("Page.bringToFront");
  }

  /** The system has drawn a frame around the window after the page was prepared. */
  countSystemFrame(): void {
    this.#page.notify("Page.addScriptToEvaluateOnNewDocument", { source: COUNT_SYSTEM_FRAME });
    this.#page.notify("Runtime.evaluate", { expression: COUNT_SYSTEM_FRAME });
  }

  /** Call this before the window is closed, so that the user is not asked. */
  prepareClose(): void {
    this.#mayUnload = true;
  }

  /** Call this when the page has been closed, or is about to be. */
  stop(): void {
    this.#isGone = true;
    this.#hangDetector.stop();
    this.#endFrameWatch();
    this.#channel.end();
    this.#onErrorPage();
  }

  /** Call this when the browser has ended or has closed a crashed page. */
  stopAfterCrash(): void {
    this.#url = "";
    this.stop();
    this.#endDocument();
  }

  async #errorPageShown(loaderId: string): Promise<void> {
    while (this.#errorPageLoaderId !== loaderId && !this.#isGone) {
      await new Promise<void>((resolve) => {
        this.#onErrorPage = resolve;
      });
    }
  }

  #prepare({ page, targetId, hasSystemFrame, log }: PageTarget, receiverName: string): void {
    const { id, options, rules } = this.#owner;
    const { bridgeScript, isOwnPage } = rules;
    page.notify("Page.enable");
    page.notify("Runtime.enable");
    const bindingName = `binding_${receiverName}`;
    if (hasSystemFrame) page.notify("Page.addScriptToEvaluateOnNewDocument", { source: COUNT_SYSTEM_FRAME });
    const source = pageScript({ bindingName, receiverName, filesName: this.#filesName, bridgeScript });
    page.notify("Runtime.addBinding", { name: bindingName });
    const hasBridge = page.send("Page.addScriptToEvaluateOnNewDocument", { source }).catch(() => {});
    const answerRequest: RequestRules["answerRequest"] = (request) => {
      this.#owner.emit("fileRequested");
      return rules.answerRequest({ ...request, windowId: id });
    };
    const openOutside = (address: string) => rules.openOutside(address, id);
    interceptRequests(page, targetId, { answerRequest, isOwnPage, openOutside, log }, hasBridge);
    const color = parseColor(options.backgroundColor ?? "");
    if (color) page.notify("Emulation.setDefaultBackgroundColorOverride", { color });
  }

  #listen(): void {
    const page = this.#page;
    const targetId = this.#targetId;
    const owner = this.#owner;
    page.on("Runtime.executionContextCreated", ({ context }) => {
      if (context.auxData?.isDefault && context.auxData.frameId === targetId) this.#contextId = context.id;
    });
    page.on("Runtime.bindingCalled", ({ executionContextId, payload }) => {
      if (executionContextId === this.#contextId) this.#handleCall(payload[0] ?? "", payload.slice(1));
    });
    page.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== targetId) return;
      this.#loaderId = frame.loaderId;
      this.#navigation = undefined;
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === targetId) this.#url = url;
    });
    page.on("Page.loadEventFired", () => {
      if (owner.title) this.showTitle();
      // Without a history, no key or mouse button can take the page back to an earlier document.
      page.notify("Page.resetNavigationHistory");
      this.#hangDetector.start();
      if (this.#hasCrashed) void this.#focusAfterCrash();
      this.#hasCrashed = false;
      owner.emit("ready");
    });
    page.on("Page.frameStartedNavigating", (destination) => {
      if (destination.frameId === targetId) this.#navigation = destination;
    });
    page.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === targetId) this.#navigation = undefined;
    });
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      page.notify("Page.handleJavaScriptDialog", { accept: this.#mayUnload });
      if (type === "beforeunload" && !this.#mayUnload) this.#handleRefusedUnload();
    });
    page.on("Inspector.targetCrashed", () => {
      this.#hasCrashed = true;
      this.#hangDetector.stop();
      this.#channel.end();
      this.#endDocument();
      owner.emit("crashed");
    });
    page.on("Runtime.consoleAPICalled", ({ type, args }) => {
      const level = type === "warning" || type === "error" || type === "debug" ? type : "info";
      owner.emit("console", level, args.map(describe).join(" "));
    });
    page.on("Runtime.exceptionThrown", ({ exceptionDetails: { text, exception } }) => {
      owner.emit("console", "error", exception?.description ?? text);
    });
  }

  /**
   * Called when the page was kept from being unloaded. The browser tries to unload it when the user closes the window,
   * but also when a frame navigates the whole window.
   */
  #handleRefusedUnload(): void {
    if (!this.#navigation) {
      this.#owner.emit("closeRequested");
    } else if (this.#navigation.navigationType === "reload") {
      // In place of a file that it cannot read, the browser's PDF viewer shows a button that reloads the whole page.
      // Reloading the frames is enough.
      const expression = "for (const frame of document.querySelectorAll('iframe')) frame.src = frame.src";
      this.#page.notify("Runtime.evaluate", { expression });
    } else {
      this.#owner.emit("frameLink", this.#navigation.url);
    }
  }

  /** After a crash, the browser does not pass keys on to the new document, even if its window has the focus. */
  async #focusAfterCrash(): Promise<void> {
    const expression = "document.hasFocus()";
    const answer = await this.#page.send("Runtime.evaluate", { expression }).catch(() => undefined);
    if (answer?.result.value) this.focusPage();
  }

  #endDocument(): void {
    if (!this.#hasDocument) return;
    this.#hasDocument = false;
    this.#documentId++;
    this.#owner.emit("documentGone");
  }

  #handleCall(kind: string, text: string): void {
    if (kind === PageCall.message) {
      const whole = this.#unfinished.length > 0 ? [...this.#unfinished, text].join("") : text;
      this.#unfinished = [];
      // A document may still send messages after `load` has begun to replace it. They are ignored.
      if (this.#hasDocument) this.#owner.emit("message", whole, this.#url, this.#documentId);
    } else if (kind === PageCall.messagePart) {
      this.#unfinished.push(text);
    } else if (kind === PageCall.opened) {
      this.#startDocument(text);
    } else if (kind === PageCall.geometry) {
      this.#owner.noteGeometry(text.split(",").map(Number));
    } else if (kind === PageCall.files) {
      // It fails only when the document is gone.
      tellFilePaths(this.#page, this.#contextId, this.#filesName, Number(text)).catch(() => {});
    } else if (kind === PageCall.outside) {
      this.#owner.rules.openOutside(text, this.#owner.id);
    }
  }

  #startDocument(address: string): void {
    this.#url = address;
    this.#unfinished = [];
    this.#endDocument();
    if (address.startsWith(`${PAGE_ORIGIN}/`)) {
      this.#hasDocument = true;
      this.#channel.open(this.#contextId);
    } else {
      // An error page of the browser, for example because the response had an error status and no content.
      this.#errorPageLoaderId = this.#loaderId;
      this.#onErrorPage();
      // If `load` is running, it reports the failure itself.
      if (!this.#mayUnload) {
        this.#channel.end();
        this.#owner.emit("loadFailed", "the page is missing");
      }
    }
    // The browser asks a page before closing it only if the user has interacted with it. This counts as an interaction.
    this.#page.notify("Runtime.evaluate", { expression: "0", userGesture: true });
  }
}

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
