import type { Session } from "../browser/connection.ts";
import type { Bounds, WindowState } from "../types.ts";
import type { SystemFrame } from "./system-frame.ts";

/** The outer window as the system shows it: its place, size and state. */
export class WindowFrame {
  readonly #browser: Session;
  readonly #windowId: number;
  /** What the browser leaves out of the window's size. */
  readonly #systemFrame: Promise<SystemFrame>;

  /** False under Wayland: there the compositor decides, which would cut off what goes beyond the place that it gives. */
  readonly canChooseSize: boolean;

  constructor(browser: Session, windowId: number, systemFrame: Promise<SystemFrame>, canChooseSize: boolean) {
    this.canChooseSize = canChooseSize;
    this.#browser = browser;
    this.#windowId = windowId;
    this.#systemFrame = systemFrame;
  }

  async read(): Promise<Bounds & { state: WindowState }> {
    const frame = await this.#systemFrame;
    const { bounds } = await this.#browser.send("Browser.getWindowBounds", { windowId: this.#windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState: state = "normal" } = bounds;
    if (state !== "normal") return { x: left, y: top, width, height, state };
    return {
      x: left - frame.left,
      y: top - frame.top,
      width: width + frame.left + frame.right,
      height: height + frame.top + frame.bottom,
      state,
    };
  }

  /** Puts a new window in its place. Nobody has to wait for it: what follows comes after it. */
  place(place: Partial<Bounds>): void {
    void this.#systemFrame.then((frame) => {
      // The browser opens it as large as the last one was, which may have been maximised.
      for (const bounds of [{ windowState: "normal" as const }, withoutFrame(place, frame)]) {
        this.#browser.notify("Browser.setWindowBounds", { windowId: this.#windowId, bounds });
      }
    });
  }

  async setBounds(place: Partial<Bounds>): Promise<void> {
    await this.setState("normal");
    const bounds = withoutFrame(place, await this.#systemFrame);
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

const withoutFrame = ({ x, y, width, height }: Partial<Bounds>, frame: SystemFrame) => ({
  left: x === undefined ? undefined : x + frame.left,
  top: y === undefined ? undefined : y + frame.top,
  width: width && width - frame.left - frame.right,
  height: height && height - frame.top - frame.bottom,
});
