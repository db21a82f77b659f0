import { workAreaOf } from "../../desktop/displays.ts";
import type { AppWindow, Bounds, Desktop } from "../../desktop/types.ts";

type Size = Pick<Bounds, "width" | "height">;

/**
 * Resizes a window and centres it on its display. Returns the new size, which is limited by the space on the display.
 */
export async function resizeWindow({ displays }: Desktop, window: AppWindow, wanted: Size): Promise<Size> {
  if ((await window.state()) !== "normal") await window.restore();
  const area = workAreaOf(await window.bounds(), await displays());
  const { minimumSize } = window;
  const width = Math.min(Math.max(wanted.width, minimumSize.width), area.width);
  const height = Math.min(Math.max(wanted.height, minimumSize.height), area.height);
  const x = area.x + Math.round((area.width - width) / 2);
  const y = area.y + Math.round((area.height - height) / 2);
  await window.setBounds({ x, y, width, height });
  return { width, height };
}
