import { setTimeout as sleep } from "node:timers/promises";
import type { DisplayServer } from "../browser/display-server.ts";
import { findProgram } from "../find-program.ts";
import { runProgram } from "../run-program.ts";
import { WINDOW_CLASS } from "../types.ts";

/** How far the whole window extends beyond the bounds that the browser reports, on each side. */
export interface SystemFrame {
  left: number;
  right: number;
  top: number;
  bottom: number;
}

const NO_FRAME: SystemFrame = { left: 0, right: 0, top: 0, bottom: 0 };
/** The frame of common desktops, for systems without `xprop`. */
const USUAL_FRAME: SystemFrame = { left: 1, right: 1, top: 36, bottom: 1 };
/** Under Wayland the bounds include the shadow that the browser draws around a window whose frame it draws itself. */
const WAYLAND_SHADOW: SystemFrame = { left: -16, right: -16, top: -10, bottom: -32 };
const MAX_POLLS = 40;
const POLL_DELAY_MS = 25;

/**
 * Under X11 the bounds that the browser reports do not include the frame, which the window manager draws. On other
 * systems they are those of the whole window.
 */
export async function readSystemFrame(isDrawn: boolean, displayServer?: DisplayServer): Promise<SystemFrame> {
  if (displayServer === "wayland") return isDrawn ? NO_FRAME : WAYLAND_SHADOW;
  if (!isDrawn) return NO_FRAME;
  if (!findProgram("xprop")) return USUAL_FRAME;
  for (let poll = 0; poll < MAX_POLLS; poll++, await sleep(POLL_DELAY_MS)) {
    // The list is in the order in which the windows were opened, so the browser's new window is the last one.
    const newest = /(0x[\da-f]+)\s*$/.exec(await xprop("-root", "_NET_CLIENT_LIST"))?.[1];
    if (!newest) continue;
    const properties = await xprop("-id", newest, "WM_CLASS", "_NET_FRAME_EXTENTS");
    const [, ...widths] = /_EXTENTS\S* = (\d+), (\d+), (\d+), (\d+)/.exec(properties) ?? [];
    if (!properties.includes(`"${WINDOW_CLASS}"`) || widths.length === 0) continue;
    const [left = 0, right = 0, top = 0, bottom = 0] = widths.map(Number);
    return { left, right, top, bottom };
  }
  return NO_FRAME;
}

const xprop = async (...args: string[]): Promise<string> =>
  (await runProgram("xprop", args).catch(() => undefined))?.output ?? "";
