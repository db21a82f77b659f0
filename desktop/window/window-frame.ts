import type { Session } from "../browser/connection.ts";
import type { Bounds, WindowState } from "../types.ts";

/** The outer window as the system shows it: its place, size and state. */
export class WindowFrame {
  readonly #browser: Session;
  readonly #windowId: number;

  constructor(browser: Session, windowId: number) {
    this.#browser = browser;
    this.#windowId = windowId;
  }

  async read(): Promise<Bounds & { state: WindowState }> {
    const { bounds } = await this.#browser.send("Browser.getWindowBounds", { windowId: this.#windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState: state = "normal" } = bounds;
    return { x: left, y: top, width, height, state };
  }

  /** Puts a new window in its place. Nobody has to wait for it: what follows comes after it. */
  place({ x: left, y: top, width, height }: Partial<Bounds>): void {
    // The browser opens it as large as the last one was, which may have been maximised.
    for (const bounds of [{ windowState: "normal" as const }, { left, top, width, height }]) {
      this.#browser.notify("Browser.setWindowBounds", { windowId: this.#windowId, bounds });
    }
  }

  async setBounds({ x: left, y: top, width, height }: Partial<Bounds>): Promise<void> {
    await this.setState("normal");
    const bounds = { left, top, width, height };
    await this.#browser.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds });
  }

  async setState(next: WindowState): Promise<void> {
    const { state } = await this.read();
    if (state === next) return;
    const set = (windowState: WindowState) =>
      this.#browser.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds: { windowState } });
    // The browser leads from one special state to another only by way of the normal one.
    if (state !== "normal" && next !== "normal") await set("normal");
    await set(next);
  }

  async setContentHeight(height: number): Promise<void> {
    await this.#browser.send("Browser.setContentsSize", { windowId: this.#windowId, height });
  }
}
