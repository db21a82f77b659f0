import type { BrowserConnection } from "../browser/connection.ts";
import type { Bounds, WindowState } from "../types.ts";
import type { WindowFrame } from "./window-frame.ts";

/** A window that has not changed for this long is idle: the user is no longer dragging it. */
const IDLE_MS = 300;
const MAX_POLL_DELAY_MS = 2400;

/** What another browser needs to show a window as it was. */
export interface WindowPlacement {
  /** The bounds of the window in its normal state. */
  normalBounds?: Bounds;
  state: WindowState;
  /**
   * The state that the window had before it was minimised. The browser itself would always restore the normal state.
   */
  minimizedFrom: WindowState;
}

export interface FrameListener {
  moved(): void;
  resized(): void;
  stateChanged(state: WindowState): void;
  /** The window was minimised and is visible again. */
  shown(): void;
}

/** Follows a window's bounds and state while one browser shows it, and reports changes. */
export class FollowedFrame {
  readonly #frame: WindowFrame;
  readonly #connection: BrowserConnection;
  readonly #minimumSize: { width: number; height: number };
  readonly #listener: FrameListener;
  #placement: WindowPlacement = { state: "normal", minimizedFrom: "normal" };
  /** The placement in the previous browser, until it has been restored in this one. */
  #previousPlacement: WindowPlacement | undefined;
  #isRestoringPlacement = false;
  #geometry: number[] = [];
  #pollTimer: NodeJS.Timeout | undefined;
  #isGone = false;

  constructor(
    { frame, connection }: { frame: WindowFrame; connection: BrowserConnection },
    minimumSize: { width: number; height: number },
    listener: FrameListener,
    previousPlacement?: WindowPlacement,
  ) {
    this.#frame = frame;
    this.#connection = connection;
    this.#minimumSize = minimumSize;
    this.#listener = listener;
    this.#previousPlacement = previousPlacement;
  }

  get placement(): WindowPlacement {
    return this.#previousPlacement ?? this.#placement;
  }

  /** Call this when the window has closed or its browser has ended. */
  stop(): void {
    this.#isGone = true;
    clearTimeout(this.#pollTimer);
  }

  async read(): Promise<Bounds & { state: WindowState }> {
    return (await this.use((frame) => frame.read())) ?? { x: 0, y: 0, width: 0, height: 0, state: "normal" };
  }

  /** Returns undefined if the window has closed. */
  async use<Value>(work: (frame: WindowFrame) => Promise<Value>): Promise<Value | undefined> {
    try {
      if (!this.#isGone) return await work(this.#frame);
    } catch (error) {
      if (!this.#isGone && !this.#connection.isClosed) throw error;
    }
    return undefined;
  }

  async change(work: (frame: WindowFrame) => Promise<void>): Promise<void> {
    await this.use(work);
    this.#poll();
  }

  minimize(): Promise<void> {
    return this.change(async (frame) => {
      const { state } = await frame.read();
      if (state !== "minimized") this.#placement.minimizedFrom = state;
      await frame.setState("minimized");
    });
  }

  /** Call this when the window is visible. Before that, the window manager may ignore a change of its state. */
  restorePlacement(): void {
    if (!this.#previousPlacement || this.#isRestoringPlacement) return;
    this.#isRestoringPlacement = true;
    const { state, minimizedFrom } = this.#previousPlacement;
    this.#placement.minimizedFrom = minimizedFrom;
    this.#inBackground((frame) => frame.setState(state));
    this.#poll();
  }

  /** Handles the window's position and size as reported by the page. */
  noteGeometry(geometry: number[]): void {
    const [x, y, width, height] = geometry;
    const [oldX, oldY, oldWidth, oldHeight] = this.#geometry;
    const isFirst = this.#geometry.length === 0;
    this.#geometry = geometry;
    if (!isFirst && (x !== oldX || y !== oldY)) this.#listener.moved();
    if (!isFirst && (width !== oldWidth || height !== oldHeight)) this.#listener.resized();
    this.#poll();
  }

  /**
   * Reads the window's bounds and state, and reports a new state. The page may report a change before the browser knows
   * the new state, or miss one of two quick changes. So the window is read several more times, at growing intervals.
   */
  #poll(pauseMs = IDLE_MS): void {
    clearTimeout(this.#pollTimer);
    if (this.#isGone) return;
    if (pauseMs <= MAX_POLL_DELAY_MS) this.#pollTimer = setTimeout(() => this.#poll(2 * pauseMs), pauseMs);
    const isIdle = pauseMs > IDLE_MS;
    this.#inBackground(async (frame) => {
      const { state, ...bounds } = await frame.read();
      if (state === "normal") this.#placement.normalBounds = bounds;
      if (state !== this.#placement.state && (await this.#handleNewState(frame, state))) return;
      // By now the window has its previous state, or the window manager has refused it.
      if (this.#isRestoringPlacement && isIdle) this.#previousPlacement = undefined;
      if (isIdle && state === "normal" && frame.canChooseSize) await this.#enforceMinimumSize(frame, bounds);
    });
  }

  /** Returns true if the window is still on its way to the state that it had before it was minimised. */
  async #handleNewState(frame: WindowFrame, state: WindowState): Promise<boolean> {
    if (this.#placement.state === "minimized") {
      this.#listener.shown();
      const { minimizedFrom } = this.#placement;
      this.#placement.minimizedFrom = "normal";
      if (state === "normal" && minimizedFrom !== "normal") {
        await frame.setState(minimizedFrom);
        return true;
      }
    }
    this.#placement.state = state;
    this.#listener.stateChanged(state);
    return false;
  }

  /** The window manager does not know the minimum size, so the user can make the window smaller. */
  async #enforceMinimumSize(frame: WindowFrame, { width, height }: Bounds): Promise<void> {
    const smallest = this.#minimumSize;
    if (width >= smallest.width && height >= smallest.height) return;
    await frame.setBounds({ width: Math.max(width, smallest.width), height: Math.max(height, smallest.height) });
  }

  /** For work whose result nobody needs. It fails only if the browser ends, which the window reports itself. */
  #inBackground(work: (frame: WindowFrame) => Promise<void>): void {
    this.use(work).catch(() => {});
  }
}
