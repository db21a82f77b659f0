import { once } from "node:events";
import { connect } from "node:net";
import path from "node:path";
import { missingDisplay } from "./start-failures.ts";

export type DisplayServer = "wayland" | "x11";

/** Which of the two the browser has to talk to on Linux. Other systems have but one kind of display. */
export async function findDisplayServer(): Promise<DisplayServer | undefined> {
  if (["win32", "darwin"].includes(process.platform)) return undefined;
  const { DISPLAY, WAYLAND_DISPLAY, XDG_RUNTIME_DIR = "" } = process.env;
  // The variable can be left over from another session, and its socket too.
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
