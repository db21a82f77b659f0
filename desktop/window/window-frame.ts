import type { BrowserProcess } from "../browser/browser-process.ts";
import type { Session } from "../browser/connection.ts";
import type { DisplayServer, SystemFrame } from "../display/display-server.ts";
import type { Bounds, WindowState } from "../types.ts";

const NO_FRAME: SystemFrame = { left: 0, right: 0, top: 0, bottom: 0 };
/** The frame of common desktops, for a display that does not tell. */
const USUAL_FRAME: SystemFrame = { left: 1, right: 1, top: 36, bottom: 1 };
/** Under Wayland the bounds include the shadow that the browser draws around a window whose frame it draws itself. */
const WAYLAND_SHADOW: SystemFrame = { left: -16, right: -16, top: -10, bottom: -32 };

/**
 * How far a window may be from what was asked for. The browser makes a window that would cover the screen a little
 * smaller, and rounds the bounds where the display's scale is no whole number.
 */
const TOLERANCE_PX = 2;

/** The position, size and state of a window, including the frame that the system draws. */
export class WindowFrame {
  readonly #browser: Session;
  readonly #windowId: number;
  readonly #displayServer: DisplayServer | undefined;
  /** Whether the system draws the window's frame. */
  isDrawn: boolean;
  /** Read back as it is while the window has it, or each start would make the window a little larger. */
  #asked: Partial<Bounds> = {};
  /** `Display.scale` of the window's display. */
  scale = 1;

  constructor({ connection, displayServer }: BrowserProcess, windowId: number, isDrawn: boolean) {
    this.#browser = connection.browser;
    this.#displayServer = displayServer;
    this.#windowId = windowId;
    this.isDrawn = isDrawn;
  }

  /** False under Wayland, where the compositor decides on the size and cuts off whatever exceeds it. */
  get canChooseSize(): boolean {
    return this.#displayServer?.kind !== "wayland";
  }

  /**
   * How far the whole window extends beyond the bounds that the browser reports. Under X11 these do not include the
   * frame, which the window manager draws. On other systems they are those of the whole window.
   */
  async #systemFrame(): Promise<SystemFrame> {
    if (!this.canChooseSize) return this.isDrawn ? NO_FRAME : WAYLAND_SHADOW;
    if (!this.isDrawn) return NO_FRAME;
    const frame = (await this.#displayServer?.frame?.()) ?? USUAL_FRAME;
    const scaled = (width: number) => Math.ceil(width / this.scale);
    return {
      left: scaled(frame.left),
      right: scaled(frame.right),
      top: scaled(frame.top),
      bottom: scaled(frame.bottom),
    };
  }

  async read(): Promise<Bounds & { state: WindowState }> {
    // The frame is known once a window has been in its normal state. Whoever changes the state must not wait for that.
    const first = await this.#readContent();
    if (first.state !== "normal") return first;
    const frame = await this.#systemFrame();
    const content = await this.#readContent();
    if (content.state !== "normal") return content;
    const { x, y, width, height } = this.#asked;
    const near = (value: number, asked = value) => (Math.abs(value - asked) <= TOLERANCE_PX ? asked : value);
    return {
      x: near(content.x - frame.left, x),
      y: near(content.y - frame.top, y),
      width: near(content.width + frame.left + frame.right, width),
      height: near(content.height + frame.top + frame.bottom, height),
      state: content.state,
    };
  }

  /** Reads what the browser reports, which may lack the frame. */
  async #readContent(): Promise<Bounds & { state: WindowState }> {
    const { bounds } = await this.#browser.send("Browser.getWindowBounds", { windowId: this.#windowId });
    const { left = 0, top = 0, width = 0, height = 0, windowState: state = "normal" } = bounds;
    return { x: left, y: top, width, height, state };
  }

  /**
   * Sets the bounds of a new window, without waiting for it. The window manager may still choose others while it draws
   * the frame.
   */
  place(place: Partial<Bounds>): void {
    this.#asked = place;
    void this.#systemFrame().then((frame) => {
      // The browser opens a new window in the state of the last one, which may have been maximised.
      for (const bounds of [{ windowState: "normal" as const }, withoutFrame(place, frame)]) {
        this.#browser.notify("Browser.setWindowBounds", { windowId: this.#windowId, bounds });
      }
    });
  }

  async setBounds(place: Partial<Bounds>): Promise<void> {
    this.#asked = { ...this.#asked, ...place };
    await this.setState("normal");
    const bounds = withoutFrame(place, await this.#systemFrame());
    await this.#browser.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds });
  }

  async setState(next: WindowState): Promise<void> {
    const { state } = await this.#readContent();
    if (state === next) return;
    const set = (windowState: WindowState) =>
      this.#browser.send("Browser.setWindowBounds", { windowId: this.#windowId, bounds: { windowState } });
    // The browser cannot change directly between the maximised, minimised and full-screen states.
    if (state !== "normal" && next !== "normal") await set("normal");
    await set(next);
  }

  /** The area is that of the display on which the process is to open its windows. */
  stayBelow(processId: number, { x, y, width, height }: Bounds): void {
    const scaled = (length: number) => Math.round(length * this.scale);
    const area = { x: scaled(x), y: scaled(y), width: scaled(width), height: scaled(height) };
    void this.#displayServer?.placeAbove?.(processId, area);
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
