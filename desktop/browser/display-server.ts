import { once } from "node:events";
import { connect } from "node:net";
import path from "node:path";
import { missingDisplay } from "./start-failures.ts";

export type DisplayServer = "wayland" | "x11";

/** Returns the display server that the browser has to use on Linux, and undefined on other systems. */
export async function findDisplayServer(): Promise<DisplayServer | undefined> {
  if (["win32", "darwin"].includes(process.platform)) return undefined;
  const { DISPLAY, WAYLAND_DISPLAY, XDG_RUNTIME_DIR = "" } = process.env;
  // Both the variable and the socket may be left over from another session.
  if (WAYLAND_DISPLAY && (await answers(path.resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY)))) return "wayland";
  if (DISPLAY) return "x11";
  throw missingDisplay(WAYLAND_DISPLAY);
}

async function answers(socketPath: string): Promise<boolean> {
  const socket = connect(socketPath);
  try {
    await once(socket, "connect");
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
