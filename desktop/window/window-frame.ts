import type { Session } from "../browser/connection.ts";
import type { Bounds, WindowState } from "../types.ts";
import type { SystemFrame } from "./system-frame.ts";

/** The position, size and state of a window, including the frame that the system draws. */
export class WindowFrame {
  readonly #browser: Session;
  readonly #windowId: number;
  readonly #systemFrame: Promise<SystemFrame>;

  /** False under Wayland, where the compositor decides on the size and cuts off whatever exceeds it. */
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

  /** Sets the bounds of a new window. Nobody has to wait for that: later calls read and change the window after it. */
  place(place: Partial<Bounds>): void {
    void this.#systemFrame.then((frame) => {
      // The browser opens a new window in the state of the last one, which may have been maximised.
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
    // The browser cannot change directly between the maximised, minimised and full-screen states.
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
