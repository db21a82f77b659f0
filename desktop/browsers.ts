import { startBrowser } from "./browser/browser-process.ts";
import { connectDisplayServer, type DisplayServer } from "./display/display-server.ts";
import { Restarts } from "./restarts.ts";
import { type AppWindow, type DesktopOptions, DisplayMissingError } from "./types.ts";
import type { BrowserWindow } from "./window/browser-window.ts";
import { BrowserWindows } from "./window/browser-windows.ts";

/**
 * Keeps a browser running. When one ends unexpectedly, another one is started and shows the same windows again. Their
 * sessions continue in the core meanwhile.
 */
export class Browsers {
  /** Completes when the first browser has started, or fails if it cannot start. */
  readonly started: Promise<void>;
  readonly #options: DesktopOptions;
  readonly #log: (message: string) => void;
  #current: BrowserWindows | undefined;
  /** Completes with the current browser or, while there is none, with the next one. */
  #up = Promise.withResolvers<BrowserWindows>();
  #isUp = false;
  /** The windows that no browser shows at present. */
  readonly #lost = new Set<BrowserWindow>();
  readonly #restarts = new Restarts();
  /** It shows all windows. When it ends, so does the application. */
  #displayServer: DisplayServer | undefined;
  #isBringingBack = false;
  #isClosing = false;

  constructor(options: DesktopOptions, log: (message: string) => void) {
    this.#options = options;
    this.#log = log;
    this.started = this.#start();
    this.started.then(() => this.#restarts.noteRunning()).catch(() => {}); // whoever waits for it handles the failure
  }

  get windows(): readonly AppWindow[] {
    return this.#current?.all ?? [];
  }

  /**
   * The current browser or, while there is none, the next one. Never settles if the first browser cannot start, because
   * `started` already reports that.
   */
  get inUse(): Promise<BrowserWindows> {
    return this.#up.promise;
  }

  get displayServer(): DisplayServer | undefined {
    return this.#displayServer;
  }

  setDarkFrames(isDark: boolean): void {
    this.#displayServer?.setDarkFrames?.(isDark);
  }

  async close(): Promise<void> {
    this.#isClosing = true;
    this.#closeLost();
    await this.#current?.close();
    this.#displayServer?.close();
  }

  async #connectDisplay(): Promise<DisplayServer | undefined> {
    if (this.#displayServer) return this.#displayServer;
    const server = await connectDisplayServer();
    this.#displayServer = server;
    void server?.ended.then(() => {
      if (this.#isClosing) return;
      this.#options.onDisplayEnded?.();
      this.#closeLost();
    });
    return server;
  }

  async #start(): Promise<void> {
    const connectDisplay = () => this.#connectDisplay();
    await startBrowser(this.#options, connectDisplay, (browser) => {
      this.#displayServer?.follow?.();
      this.#current = new BrowserWindows(browser, this.#log, (windows) => this.#lose(windows));
      if (this.#isClosing) browser.kill();
    });
    this.#isUp = true;
    this.#up.resolve(this.#current as BrowserWindows);
  }

  /** Whether there is no browser, so that another one has to be started. */
  #isDown(): boolean {
    if (this.#isUp && this.#current?.hasEnded) {
      this.#isUp = false;
      this.#up = Promise.withResolvers();
    }
    return !this.#isUp;
  }

  #lose(windows: BrowserWindow[]): void {
    if (windows.length === 0) return;
    if (this.#isDown()) this.#log("the browser has ended, and is started anew");
    for (const window of windows) {
      this.#lost.add(window);
      window.loseBrowser();
    }
    if (!this.#isBringingBack) void this.#bringBack();
  }

  async #bringBack(): Promise<void> {
    this.#isBringingBack = true;
    let failure: Error | undefined;
    while (this.#lost.size > 0) {
      if ((await this.#displayServer?.isRunning()) === false) {
        // The browser has ended with the display. Another one might open on the display of the next login.
        this.#closeLost();
      } else if (await this.#restarts.wait()) {
        failure = await this.#showLost().catch((error) => error as Error);
        if (failure) this.#log(failure.message);
      } else if (failure instanceof DisplayMissingError || !(await this.#options.mayTryAgain?.(failure))) {
        // The user has given the windows up, or the display is gone.
        this.#closeLost();
      }
    }
    this.#isBringingBack = false;
    this.#restarts.noteRunning();
  }

  /** Shows the lost windows again and returns the last failure. If one cannot be shown, the others still are. */
  async #showLost(): Promise<Error | undefined> {
    for (const window of this.#lost) if (window.isDestroyed) this.#lost.delete(window);
    if (this.#lost.size === 0) return undefined;
    if (this.#isDown()) await this.#start();
    const browser = await this.inUse;
    let failure: Error | undefined;
    for (const window of this.#lost) {
      try {
        await browser.showAgain(window);
        this.#lost.delete(window);
      } catch (error) {
        failure = error as Error;
      }
    }
    return failure;
  }

  #closeLost(): void {
    for (const window of this.#lost) window.markClosed();
    this.#lost.clear();
  }
}
