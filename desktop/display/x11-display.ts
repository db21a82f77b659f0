import { setTimeout as sleep } from "node:timers/promises";
import type { X11Client, X11Event } from "x11";
import { type Bounds, WINDOW_CLASS } from "../types.ts";
import type { DisplayServer, SystemFrame } from "./display-server.ts";
import { X11Clipboard } from "./x11-clipboard.ts";

/** The window manager tells the width of a frame as soon as it has drawn one. */
const FRAME_TIMEOUT_MS = 3000;
const NAMES = [
  "_NET_FRAME_EXTENTS",
  "_NET_WM_STATE",
  "_NET_WM_STATE_MAXIMIZED_VERT",
  "_NET_WM_STATE_FULLSCREEN",
  "_NET_ACTIVE_WINDOW",
  "_NET_WM_PID",
  "_GTK_THEME_VARIANT",
  "UTF8_STRING",
];
/** Says that the last field of a window's hints names its group. */
const WINDOW_GROUP_HINT = 64;
const HINT_FIELDS = 9;
const MAX_PROPERTY_FIELDS = 64;

/** Connects when that is first needed, because the browser must not wait for it. */
export function connectX11(address: string): DisplayServer {
  const ended = Promise.withResolvers<void>();
  let connecting: ReturnType<typeof openClient> | undefined;
  let areFramesDark = false;
  /** Returns undefined if the display has refused us. */
  const connected = () => {
    connecting ??= openClient(address, ended.resolve, () => areFramesDark);
    return connecting.catch(() => undefined);
  };
  return {
    kind: "x11",
    ended: ended.promise,
    follow: () => void connected(),
    frame: async () => (await connected())?.windows.frame(),
    framed: async () => (await connected())?.windows.framed ?? new Promise(() => {}),
    setDarkFrames: (isDark) => {
      areFramesDark = isDark;
      void connecting?.then(({ windows }) => windows.colorFrames()).catch(() => {}); // the display has refused us
    },
    placeAbove: async (processId, area) => (await connected())?.windows.placeAbove(processId, area),
    readClipboard: async () => (await connected())?.clipboard.read(),
    awaitCopy: async () => (await connected())?.clipboard.awaitCopy(),
    isRunning: () => {
      // If it has refused us, the browser finds out.
      const answer = connected()
        .then((connection) => connection?.client.sync())
        .then(() => true);
      return Promise.race([answer, ended.promise.then(() => false)]);
    },
    close: () => void connecting?.then(({ client }) => client.terminate()).catch(() => {}),
  };
}

/** Fails if the display refuses us. It may still admit the browser, which knows more ways to log in. */
async function openClient(address: string, onEnd: () => void, areFramesDark: () => boolean) {
  const [{ default: x11 }, { promisify }] = await Promise.all([import("x11"), import("node:util")]);
  const { client, root } = await new Promise<{ client: X11Client; root: number }>((resolve, reject) => {
    const opened = x11.createClient({ display: address, shm: false, disableBigRequests: true }, (error, display) => {
      if (error) reject(error);
      else resolve({ client: opened, root: display.screen[0]?.root ?? 0 });
    });
    opened.on("error", () => {}); // a window may vanish while it is read
  });
  client.atoms = { ...client.atoms }; // the package would use the numbers of one display for the next one as well
  client.stream.on("close", onEnd);
  client.stream.unref();
  await Promise.all(
    [...NAMES, ...X11Clipboard.NAMES].map((name) => promisify(client.InternAtom).call(client, false, name)),
  );
  const windows = new OwnWindows(client, root, x11.eventMask.PropertyChange, areFramesDark);
  client.on("event", (event) => void windows.handle(event));
  client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.SubstructureNotify });
  void windows.findOpened();
  const isOfBrowser = (window: number) => windows.haveSameClientAs(window);
  return { client, windows, clipboard: new X11Clipboard(client, root, x11.eventMask.PropertyChange, isOfBrowser) };
}

/** The windows that our browser has opened on a display. */
class OwnWindows {
  readonly #client: X11Client;
  readonly #propertyChanges: number;
  readonly #root: number;
  readonly #group: number;
  readonly #areFramesDark: () => boolean;
  readonly #windows = new Set<number>();
  readonly #firstFrame = Promise.withResolvers<void>();
  #frameTimeout: Promise<void> | undefined;
  #frame: SystemFrame | undefined;
  /** The window that those of a process stay above, and the area that they stay in, by the id of the process. */
  readonly #covered = new Map<number, { below: number; area: Bounds }>();
  /** Windows of such processes that have no frame yet, with their area. */
  readonly #unframed = new Map<number, Bounds>();

  constructor(client: X11Client, root: number, propertyChanges: number, areFramesDark: () => boolean) {
    this.#areFramesDark = areFramesDark;
    this.#client = client;
    this.#propertyChanges = propertyChanges;
    this.#root = root;
    this.#group = client.AllocID();
    client.CreateWindow(this.#group, root, 0, 0, 1, 1);
    client.ChangeProperty(0, this.#group, client.atoms.WM_NAME, client.atoms.STRING, 8, "Zyravik");
  }

  /** Whether our browser has made a window too, even one that is never shown. */
  haveSameClientAs(window: number): boolean {
    const clientOf = (id: number) => id & ~this.#client.display.resource_mask;
    return [...this.#windows].some((own) => clientOf(own) === clientOf(window));
  }

  /** The frame of a window that is neither maximised nor in full screen. */
  async frame(): Promise<SystemFrame | undefined> {
    this.#frameTimeout ??= sleep(FRAME_TIMEOUT_MS, undefined, { ref: false });
    await Promise.race([this.framed, this.#frameTimeout]);
    return this.#frame;
  }

  get framed(): Promise<void> {
    return this.#firstFrame.promise;
  }

  colorFrames(windows: Iterable<number> = this.#windows): void {
    const { _GTK_THEME_VARIANT: variant = 0, UTF8_STRING: type = 0 } = this.#client.atoms;
    const name = this.#areFramesDark() ? "dark" : "light";
    for (const window of windows) this.#client.ChangeProperty(0, window, variant, type, 8, name);
  }

  async placeAbove(processId: number, area: Bounds): Promise<void> {
    const [below = 0] = numbersIn(await this.#read(this.#root, "_NET_ACTIVE_WINDOW"));
    if (this.#windows.has(below)) this.#covered.set(processId, { below, area });
  }

  /** On a busy machine the browser may have opened its first window before we were connected. */
  async findOpened(): Promise<void> {
    const outermost = await this.#childrenOf(this.#root);
    // The window manager puts a window into the frame that it draws.
    const framed = await Promise.all(outermost.map((window) => this.#childrenOf(window)));
    await Promise.all([...outermost, ...framed.flat()].map((window) => this.#follow(window)));
  }

  async handle({ name, wid, atom, overrideRedirect }: X11Event): Promise<void> {
    const { WM_CLASS, _NET_WM_PID, _NET_FRAME_EXTENTS, _NET_WM_STATE } = this.#client.atoms;
    if (name === "CreateNotify" && !overrideRedirect) {
      await this.#follow(wid);
    } else if (name === "DestroyNotify") {
      this.#windows.delete(wid);
      this.#unframed.delete(wid);
    } else if (name === "PropertyNotify" && (atom === WM_CLASS || atom === _NET_WM_PID)) {
      await this.#recognise(wid);
    } else if (name === "PropertyNotify" && (atom === _NET_FRAME_EXTENTS || atom === _NET_WM_STATE)) {
      if (this.#windows.has(wid)) await this.#readFrame(wid);
      else await this.#fitIntoArea(wid);
    }
  }

  async #follow(window: number): Promise<void> {
    this.#client.ChangeWindowAttributes(window, { eventMask: this.#propertyChanges });
    await this.#recognise(window);
  }

  async #recognise(window: number): Promise<void> {
    const names = (await this.#read(window, "WM_CLASS")).toString().split("\0");
    if (names.length === 1 || this.#windows.has(window)) return; // its class follows
    if (names.includes(WINDOW_CLASS)) {
      this.#windows.add(window);
      this.#addToGroup(window);
      this.colorFrames([window]);
      await this.#readFrame(window);
    } else {
      const [processId] = numbersIn(await this.#read(window, "_NET_WM_PID"));
      if (processId === undefined) return; // it follows
      const place = this.#covered.get(processId);
      if (place) this.#placeAboveOwn(window, place);
      else this.#client.ChangeWindowAttributes(window, { eventMask: 0 });
    }
  }

  /**
   * Some taskbars name several windows after the title that the first had when it was opened. For a window of the
   * browser that is an address. If the windows belong to a group, its title counts. They have to before they are shown.
   */
  #addToGroup(window: number): void {
    const { WM_HINTS } = this.#client.atoms;
    const hints = Buffer.alloc(4 * HINT_FIELDS);
    hints.writeUInt32LE(WINDOW_GROUP_HINT);
    hints.writeUInt32LE(this.#group, 4 * (HINT_FIELDS - 1));
    this.#client.ChangeProperty(0, window, WM_HINTS, WM_HINTS, 32, hints);
  }

  #placeAboveOwn(window: number, { below, area }: { below: number; area: Bounds }): void {
    const { WM_TRANSIENT_FOR, WINDOW } = this.#client.atoms;
    this.#client.ChangeProperty(0, window, WM_TRANSIENT_FOR, WINDOW, 32, Buffer.from(Uint32Array.of(below).buffer));
    this.#unframed.set(window, area);
    void this.#fitIntoArea(window);
  }

  /** The system's file picker opens larger than a small screen, and its buttons lie at the bottom. */
  async #fitIntoArea(window: number): Promise<void> {
    const area = this.#unframed.get(window);
    if (!area) return;
    const [left, right = 0, top = 0, bottom = 0] = numbersIn(await this.#read(window, "_NET_FRAME_EXTENTS"));
    if (left === undefined || !this.#unframed.delete(window)) return; // its frame follows
    this.#client.ChangeWindowAttributes(window, { eventMask: 0 });
    this.#client.GetGeometry(window, (error, size) => {
      if (error) return true;
      const width = Math.min(size.width, area.width - left - right);
      const height = Math.min(size.height, area.height - top - bottom);
      if (width === size.width && height === size.height) return true;
      const x = area.x + Math.floor((area.width - width - left - right) / 2);
      this.#client.MoveResizeWindow(window, x, area.y, width, height);
      return true;
    });
  }

  async #readFrame(window: number): Promise<void> {
    const { _NET_WM_STATE_MAXIMIZED_VERT, _NET_WM_STATE_FULLSCREEN } = this.#client.atoms;
    // In this order, because some window managers change the frame right before the state.
    const [left, right, top, bottom] = numbersIn(await this.#read(window, "_NET_FRAME_EXTENTS"));
    const states = numbersIn(await this.#read(window, "_NET_WM_STATE"));
    if (left === undefined || right === undefined || top === undefined || bottom === undefined) return;
    if (states.some((state) => state === _NET_WM_STATE_MAXIMIZED_VERT || state === _NET_WM_STATE_FULLSCREEN)) return;
    this.#frame = { left, right, top, bottom };
    this.#firstFrame.resolve();
  }

  /** Returns none for a window that has closed. */
  #childrenOf(window: number): Promise<number[]> {
    return new Promise((resolve) => {
      this.#client.QueryTree(window, (error, tree) => {
        resolve(error ? [] : tree.children);
        return true;
      });
    });
  }

  /** Returns an empty value for a property that is not there. */
  #read(window: number, name: string): Promise<Buffer> {
    return new Promise((resolve) => {
      this.#client.GetProperty(
        0,
        window,
        this.#client.atoms[name] ?? 0,
        0,
        0,
        MAX_PROPERTY_FIELDS,
        (error, property) => {
          resolve(error ? Buffer.alloc(0) : property.data);
          return true;
        },
      );
    });
  }
}

const numbersIn = (fields: Buffer): number[] =>
  Array.from({ length: fields.length >> 2 }, (_, index) => fields.readUInt32LE(4 * index));
