import type { RdpDisplay } from "../../../bridge/records/connections.ts";

export interface Size {
  width: number;
  height: number;
}

/** The sizes offered beside that of the screen. */
export const RDP_RESOLUTION_OPTIONS: readonly Size[] = [
  [640, 480],
  [800, 600],
  [1024, 768],
  [1280, 720],
  [1280, 800],
  [1280, 1024],
  [1366, 768],
  [1440, 900],
  [1600, 900],
  [1680, 1050],
  [1920, 1080],
].map(([width = 0, height = 0]) => ({ width, height }));

export const MIN_RDP_SIZE: Size = { width: 320, height: 200 };
const MAX_RDP_SIZE: Size = { width: 7680, height: 4320 };

/** How a size is named in the list of resolutions. */
export const sizeKey = ({ width, height }: Size): string => `${width}x${height}`;

/** The whole screen, in the device's own pixels. */
export function getDisplaySize(): Size {
  const { width = 1600, height = 1200 } = globalThis.screen ?? {};
  return inDevicePixels(width, height);
}

/** The part of the screen that windows may take. */
export function getWorkAreaSize(): Size {
  const { availWidth = 1600, availHeight = 900 } = globalThis.screen ?? {};
  return inDevicePixels(availWidth, availHeight);
}

function inDevicePixels(width: number, height: number): Size {
  const ratio = globalThis.devicePixelRatio || 1;
  const clamp = (length: number, side: keyof Size) =>
    Math.min(Math.max(Math.round(length * ratio), MIN_RDP_SIZE[side]), MAX_RDP_SIZE[side]);
  return { width: clamp(width, "width"), height: clamp(height, "height") };
}

export const DEFAULT_RDP_DISPLAY = {
  customResolution: false,
  resolutionMode: "auto",
  ...getDisplaySize(),
  redirectDrives: false,
  adaptive: false,
} satisfies RdpDisplay;

/** The choice that the list of resolutions shows: "custom" or a size. */
export function getRdpResolutionOption(rdp: RdpDisplay | undefined): string {
  if (rdp?.resolutionMode === "custom") return "custom";
  if (rdp?.resolutionMode === "auto") return sizeKey(getDisplaySize());
  const size = sizeKey({ ...DEFAULT_RDP_DISPLAY, ...rdp });
  return RDP_RESOLUTION_OPTIONS.some((option) => sizeKey(option) === size) ? size : "custom";
}

/** A complete record of the display. Older ones say only whether the resolution is the user's own. */
export function normalizeRdpDisplay(rdp: RdpDisplay | undefined): RdpDisplay {
  const resolutionMode = rdp?.resolutionMode ?? (rdp?.customResolution ? "custom" : "auto");
  const isAuto = resolutionMode === "auto";
  return {
    ...DEFAULT_RDP_DISPLAY,
    ...rdp,
    resolutionMode,
    customResolution: !isAuto,
    ...(isAuto && getDisplaySize()),
  };
}
