import { once } from "node:events";
import { connect, type Socket } from "node:net";
import path from "node:path";
import { missingDisplay } from "../browser/start-failures.ts";
import type { Bounds } from "../types.ts";
import { connectX11 } from "./x11-display.ts";

/** The display server that shows the windows, on Linux. We are connected to it ourselves, as the browser is. */
export interface DisplayServer {
  kind: "wayland" | "x11";
  /** Call this as soon as the browser has been started, before it opens a window. */
  follow?(): void;
  /**
   * The width of the frame that the window manager draws on each side of our windows, in the display's own pixels.
   * Undefined if that cannot be found out.
   */
  frame?(): Promise<SystemFrame | undefined>;
  /** Completes when a window manager has drawn a frame around one of our windows. It may start later than we do. */
  framed?(): Promise<void>;
  setDarkFrames?(isDark: boolean): void;
  /** Keeps the next windows of a process above that of ours which is in use, and inside the given area. */
  placeAbove?(processId: number, area: Bounds): Promise<void>;
  /**
   * The text that another program has copied; undefined if our browser owns the clipboard. The browser must not be asked
   * for that of others: if the owner hangs and is ended, it never reads a clipboard again.
   */
  readClipboard?(): Promise<string | undefined>;
  /** Call this after the browser has copied a text. Completes when `readClipboard` knows of that. */
  awaitCopy?(): Promise<void>;
  /** Completes when the display has ended, as it does when the user logs out. */
  ended: Promise<void>;
  /** False if the display has ended, even if `ended` has not completed yet. */
  isRunning(): Promise<boolean>;
  close(): void;
}

export interface SystemFrame {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

/** Returns the display server that the browser has to use on Linux, and undefined on other systems. */
export async function connectDisplayServer(): Promise<DisplayServer | undefined> {
  if (["win32", "darwin"].includes(process.platform)) return undefined;
  const { DISPLAY, WAYLAND_DISPLAY, XDG_RUNTIME_DIR = "" } = process.env;
  // Both the variable and the socket may be left over from another session.
  const socket = WAYLAND_DISPLAY && (await connectTo(path.resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY)));
  if (socket) return waylandServer(socket);
  if (DISPLAY) return connectX11(DISPLAY);
  throw missingDisplay(WAYLAND_DISPLAY);
}

async function connectTo(socketPath: string): Promise<Socket | undefined> {
  const socket = connect(socketPath);
  try {
    await once(socket, "connect");
    return socket;
  } catch {
    socket.destroy();
    return undefined;
  }
}

/** `wl_display.sync`, which the compositor answers at once. The callback always has the same id, which is free again. */
const WAYLAND_SYNC = Uint32Array.of(1, 12 << 16, 2);

function waylandServer(socket: Socket): DisplayServer {
  const ended = new Promise<void>((resolve) => socket.once("close", () => resolve()));
  socket.on("error", () => {}); // followed by "close"
  socket.resume().unref();
  return {
    kind: "wayland",
    ended,
    isRunning: () => {
      const answer = new Promise<boolean>((resolve) => socket.once("data", () => resolve(true)));
      socket.write(new Uint8Array(WAYLAND_SYNC.buffer));
      return Promise.race([answer, ended.then(() => false)]);
    },
    close: () => socket.destroy(),
  };
}
