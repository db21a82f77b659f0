import { randomUUID } from "node:crypto";
import type Protocol from "devtools-protocol";
import type { BrowserConnection, Session } from "../browser/connection.ts";
import { PageCall } from "../page/page-call.ts";
import { pageScript } from "../page/page-script.ts";
import { PAGE_ORIGIN, type PageRules, type WindowEvents, type WindowOptions } from "../types.ts";
import { answerFilePaths } from "./file-paths.ts";
import { watchFrames } from "./frame-watch.ts";
import { HangDetector } from "./hang-detector.ts";
import { PageChannel } from "./page-channel.ts";
import { interceptRequests, type RequestRules } from "./requests.ts";

/** A page of the browser, where one document follows another. */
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
  /** The window's position and size have changed. */
  noteShape(shape: number[]): void;
}

/** The documents of one page target, and all that goes through it. */
export class PageDocuments {
  readonly #page: Session;
  readonly #targetId: string;
  readonly #owner: PageOwner;
  readonly #channel: PageChannel;
  readonly #filePaths: { expectFiles(): void };
  readonly #hangDetector: HangDetector;
  readonly #endFrameWatch: () => void;
  #url = "";
  #contextId = 0;
  /** Counts the window's documents. Between two documents it is the number of the next. */
  #documentId: number;
  #hasDocument = false;
  #loaderId = "";
  /** The load whose page the browser has replaced by one of its own, and who waits for that. */
  #replacedLoaderId = "";
  #onReplaced = () => {};
  /** The parts so far of a large message from the page. */
  #unfinished: string[] = [];
  /** While the desktop itself changes the page, no question is asked. */
  #isLeaving = false;
  /** Where the page is about to go. */
  #destination: Protocol.Page.FrameStartedNavigatingEvent | undefined;
  #hasCrashed = false;
  #isGone = false;

  constructor(target: PageTarget, owner: PageOwner, nextDocumentId = 1) {
    const { page, targetId, connection } = target;
    const receiverName = `port_${randomUUID().replaceAll("-", "")}`;
    this.#page = page;
    this.#targetId = targetId;
    this.#owner = owner;
    this.#documentId = nextDocumentId;
    this.#channel = new PageChannel(page, receiverName);
    this.#filePaths = answerFilePaths(page);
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

  /** Since then no other document has loaded. */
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
    this.#leaveDocument();
    this.#isLeaving = true;
    const isListening = this.#channel.opened();
    try {
      const navigation = this.#page.send("Page.navigate", { url: PAGE_ORIGIN + path });
      // Only the first page waits for this.
      this.#page.notify("Runtime.runIfWaitingForDebugger");
      const { errorText, loaderId = "" } = await navigation;
      if (!errorText) return await isListening;
      // A page that is loaded before the browser shows its own in place of the failed one can get lost.
      if (errorText !== "net::ERR_ABORTED") await this.#replaced(loaderId);
      this.#owner.emit("loadFailed", errorText);
    } catch (error) {
      if (!this.#isGone) this.#owner.emit("loadFailed", (error as Error).message);
    } finally {
      this.#isLeaving = false;
    }
  }

  showTitle(): void {
    this.#page.notify("Runtime.evaluate", { expression: `document.title = ${JSON.stringify(this.#owner.title)}` });
  }

  /** Under X11 a window gets the keys again after it was minimised, but the browser does not pass them on to the page. */
  takeKeys(): void {
    this.#page.notify("Page.bringToFront");
  }

  /** The window closes without a question. */
  prepareClose(): void {
    this.#isLeaving = true;
  }

  /** The target has gone, or nobody waits for it any more. */
  leave(): void {
    this.#isGone = true;
    this.#hangDetector.stop();
    this.#endFrameWatch();
    this.#channel.end();
    this.#onReplaced();
  }

  /** The browser has ended, and its documents with it. */
  lose(): void {
    this.#url = "";
    this.leave();
    this.#leaveDocument();
  }

  async #replaced(loaderId: string): Promise<void> {
    while (this.#replacedLoaderId !== loaderId && !this.#isGone) {
      await new Promise<void>((resolve) => {
        this.#onReplaced = resolve;
      });
    }
  }

  #prepare({ page, targetId, hasSystemFrame, log }: PageTarget, receiverName: string): void {
    const { id, options, rules } = this.#owner;
    const { bridgeScript, isOwnPage, openOutside } = rules;
    page.notify("Page.enable");
    page.notify("Runtime.enable");
    const bindingName = `binding_${receiverName}`;
    const source = pageScript({ bindingName, receiverName, hasSystemFrame, bridgeScript });
    page.notify("Runtime.addBinding", { name: bindingName });
    const hasBridge = page.send("Page.addScriptToEvaluateOnNewDocument", { source }).catch(() => {});
    const answerRequest: RequestRules["answerRequest"] = (request) => {
      this.#owner.emit("fileRequested");
      return rules.answerRequest({ ...request, windowId: id });
    };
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
      if (frame.id === targetId) this.#loaderId = frame.loaderId;
    });
    page.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
      if (frameId === targetId) this.#url = url;
    });
    page.on("Page.loadEventFired", () => {
      if (owner.title) this.showTitle();
      // There is nothing to go back to, neither by a key nor by a button of the mouse.
      page.notify("Page.resetNavigationHistory");
      this.#hangDetector.start();
      if (this.#hasCrashed) void this.#takeKeysAgain();
      this.#hasCrashed = false;
      owner.emit("ready");
    });
    page.on("Page.frameStartedNavigating", (destination) => {
      if (destination.frameId === targetId) this.#destination = destination;
    });
    page.on("Page.frameStoppedLoading", ({ frameId }) => {
      if (frameId === targetId) this.#destination = undefined;
    });
    page.on("Page.javascriptDialogOpening", ({ type }) => {
      page.notify("Page.handleJavaScriptDialog", { accept: this.#isLeaving });
      if (type === "beforeunload" && !this.#isLeaving) this.#stay();
    });
    page.on("Inspector.targetCrashed", () => {
      this.#hasCrashed = true;
      this.#hangDetector.stop();
      this.#channel.end();
      this.#leaveDocument();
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

  /** The browser asks the page in the same way before it closes the window and before a frame sends it elsewhere. */
  #stay(): void {
    if (!this.#destination) {
      this.#owner.emit("closeRequested");
    } else if (this.#destination.navigationType === "reload") {
      // The browser's PDF viewer offers that for a file that it could not read. The frame alone will do.
      const expression = "for (const frame of document.querySelectorAll('iframe')) frame.src = frame.src";
      this.#page.notify("Runtime.evaluate", { expression });
    } else {
      this.#owner.emit("frameLink", this.#destination.url);
    }
  }

  /** The page that follows a crashed one has the focus of its window, but the browser passes no keys on to it. */
  async #takeKeysAgain(): Promise<void> {
    const expression = "document.hasFocus()";
    const answer = await this.#page.send("Runtime.evaluate", { expression }).catch(() => undefined);
    if (answer?.result.value) this.takeKeys();
  }

  #leaveDocument(): void {
    if (!this.#hasDocument) return;
    this.#hasDocument = false;
    this.#documentId++;
    this.#owner.emit("documentGone");
  }

  #handleCall(kind: string, text: string): void {
    if (kind === PageCall.message) {
      const whole = this.#unfinished.length > 0 ? [...this.#unfinished, text].join("") : text;
      this.#unfinished = [];
      // A document that is being left can still speak for a moment.
      if (this.#hasDocument) this.#owner.emit("message", whole, this.#url, this.#documentId);
    } else if (kind === PageCall.messagePart) {
      this.#unfinished.push(text);
    } else if (kind === PageCall.opened) {
      this.#enterDocument(text);
    } else if (kind === PageCall.shape) {
      this.#owner.noteShape(text.split(",").map(Number));
    } else if (kind === PageCall.filesNear) {
      this.#filePaths.expectFiles();
    } else if (kind === PageCall.outside) {
      this.#owner.rules.openOutside(text);
    }
  }

  #enterDocument(address: string): void {
    this.#url = address;
    this.#unfinished = [];
    this.#leaveDocument();
    if (address.startsWith(`${PAGE_ORIGIN}/`)) {
      this.#hasDocument = true;
      this.#channel.open(this.#contextId);
    } else {
      // The browser's own page, which it shows in place of an answer without a text.
      this.#replacedLoaderId = this.#loaderId;
      this.#onReplaced();
      // `load` reports that by itself.
      if (!this.#isLeaving) {
        this.#channel.end();
        this.#owner.emit("loadFailed", "the page is missing");
      }
    }
    // Until the page has seen an action of the user, the browser closes the window without asking the page.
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
