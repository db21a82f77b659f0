import type { BrowserConnection } from "../browser/connection.ts";
import type { Bounds, WindowState } from "../types.ts";
import type { WindowFrame } from "./window-frame.ts";

/** A window that does not change for so long is idle: the user has let go of it. */
const IDLE_MS = 300;
const MAX_POLL_DELAY_MS = 2400;

/** How a window lies on the screen, with all that another browser needs to show it so again. */
export interface WindowLook {
  /** Its place and size in its normal state. */
  place?: Bounds;
  state: WindowState;
  /** The browser minimises a large window by way of its normal size, and would bring it back with that. */
  minimizedFrom: WindowState;
}

export interface FrameListener {
  moved(): void;
  resized(): void;
  stateChanged(state: WindowState): void;
  /** The window was minimised, and is on the screen again. */
  shown(): void;
}

/** The window's frame in one browser, whose changes it follows. */
export class FollowedFrame {
  readonly #frame: WindowFrame;
  readonly #connection: BrowserConnection;
  readonly #minimumSize: { width: number; height: number };
  readonly #listener: FrameListener;
  #look: WindowLook = { state: "normal", minimizedFrom: "normal" };
  /** How the window lay in the browser before this one, until it does so here. */
  #formerLook: WindowLook | undefined;
  #isTakingFormerLook = false;
  #shape: number[] = [];
  #pollTimer: NodeJS.Timeout | undefined;
  #isGone = false;

  constructor(
    { frame, connection }: { frame: WindowFrame; connection: BrowserConnection },
    minimumSize: { width: number; height: number },
    listener: FrameListener,
    formerLook?: WindowLook,
  ) {
    this.#frame = frame;
    this.#connection = connection;
    this.#minimumSize = minimumSize;
    this.#listener = listener;
    this.#formerLook = formerLook;
  }

  get look(): WindowLook {
    return this.#formerLook ?? this.#look;
  }

  /** The window has gone, or its browser. */
  leave(): void {
    this.#isGone = true;
    clearTimeout(this.#pollTimer);
  }

  async read(): Promise<Bounds & { state: WindowState }> {
    return (await this.use((frame) => frame.read())) ?? { x: 0, y: 0, width: 0, height: 0, state: "normal" };
  }

  /** Gives undefined when the window has gone. */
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
      if (state !== "minimized") this.#look.minimizedFrom = state;
      await frame.setState("minimized");
    });
  }

  /** Call it only when the window is surely on the screen. Before that, the system may ignore a change of its state. */
  takeFormerLook(): void {
    if (!this.#formerLook || this.#isTakingFormerLook) return;
    this.#isTakingFormerLook = true;
    const { state, minimizedFrom } = this.#formerLook;
    this.#look.minimizedFrom = minimizedFrom;
    this.#inBackground((frame) => frame.setState(state));
    this.#poll();
  }

  /** What the page tells of the window: its position and its size. */
  noteShape(shape: number[]): void {
    const [x, y, width, height] = shape;
    const [oldX, oldY, oldWidth, oldHeight] = this.#shape;
    const isFirst = this.#shape.length === 0;
    this.#shape = shape;
    if (!isFirst && (x !== oldX || y !== oldY)) this.#listener.moved();
    if (!isFirst && (width !== oldWidth || height !== oldHeight)) this.#listener.resized();
    this.#poll();
  }

  /**
   * Reports a new state. The page notices a change before the system has named the new state, or not at all when one
   * change follows another quickly. So the window is polled while it is idle, each time after twice as long.
   */
  #poll(pauseMs = IDLE_MS): void {
    clearTimeout(this.#pollTimer);
    if (this.#isGone) return;
    if (pauseMs <= MAX_POLL_DELAY_MS) this.#pollTimer = setTimeout(() => this.#poll(2 * pauseMs), pauseMs);
    const isIdle = pauseMs > IDLE_MS;
    this.#inBackground(async (frame) => {
      const { state, ...place } = await frame.read();
      if (state === "normal") this.#look.place = place;
      if (state !== this.#look.state && (await this.#takeState(frame, state))) return;
      // By then it has its former state, or the system does not give it.
      if (this.#isTakingFormerLook && isIdle) this.#formerLook = undefined;
      if (isIdle && state === "normal" && frame.canChooseSize) await this.#enforceMinimumSize(frame, place);
    });
  }

  /** True when the window goes on to the state that it had before it was minimised. */
  async #takeState(frame: WindowFrame, state: WindowState): Promise<boolean> {
    if (this.#look.state === "minimized") {
      this.#listener.shown();
      const { minimizedFrom } = this.#look;
      this.#look.minimizedFrom = "normal";
      if (state === "normal" && minimizedFrom !== "normal") {
        await frame.setState(minimizedFrom);
        return true;
      }
    }
    this.#look.state = state;
    this.#listener.stateChanged(state);
    return false;
  }

  /** The system lets the user drag a window to any size. */
  async #enforceMinimumSize(frame: WindowFrame, { width, height }: Bounds): Promise<void> {
    const smallest = this.#minimumSize;
    if (width >= smallest.width && height >= smallest.height) return;
    await frame.setBounds({ width: Math.max(width, smallest.width), height: Math.max(height, smallest.height) });
  }

  /** For work that nobody waits for. It fails only when the browser ends, of which the window tells by itself. */
  #inBackground(work: (frame: WindowFrame) => Promise<void>): void {
    this.use(work).catch(() => {});
  }
}
