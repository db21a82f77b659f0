/*
 * Turns the optional display settings of a connection into complete ones, and these into what the
 * Windows client reads. `resolveRdpDisplay` comes first, and its result feeds either the
 * command-line arguments or the text of an .rdp profile. The profile carries what the arguments
 * here leave out, such as scaling and access to drives.
 */
import type { ConnectionConfig } from "../../bridge/records/connections.ts";

const DEFAULT_RDP_WIDTH = 1600;
const DEFAULT_RDP_HEIGHT = 1200;

/** The display size of the remote desktop, and whether it can access the local drives. */
export interface ResolvedRdpDisplay {
  /** Whether the user chose a fixed window size. */
  customResolution: boolean;
  width: number;
  height: number;
  redirectDrives: boolean;
  /** Whether the remote desktop is scaled to the client's window. */
  adaptive: boolean;
}

export function resolveRdpDisplay({ rdp }: Pick<ConnectionConfig, "rdp">): ResolvedRdpDisplay {
  const adaptive = rdp?.adaptive === true;
  // `resolutionMode` wins over the boolean: "auto" together with `customResolution: true` stays
  // automatic.
  const mode = rdp?.resolutionMode ?? (rdp?.customResolution === true ? "custom" : "auto");
  // Adaptive scaling rules out a fixed size, but the width and height are still resolved because
  // the profile contains them.
  return {
    customResolution: !adaptive && mode !== "auto",
    width: resolveRdpDimension(rdp?.width, DEFAULT_RDP_WIDTH, 320, 7680),
    height: resolveRdpDimension(rdp?.height, DEFAULT_RDP_HEIGHT, 200, 4320),
    redirectDrives: rdp?.redirectDrives === true,
    adaptive,
  };
}

/**
 * A value out of range is replaced, not clamped: a height of 5000 exceeds 4320 and becomes 1200.
 * Fractions and strings fall back too.
 */
function resolveRdpDimension(value: unknown, fallback: number, min: number, max: number): number {
  return Number.isInteger(value) && (value as number) >= min && (value as number) <= max ? (value as number) : fallback;
}

/** The client's command-line arguments when no .rdp profile is needed. */
export function buildDirectMstscArgs(host: string, port: number, display: ResolvedRdpDisplay): string[] {
  const size = display.customResolution ? [`/w:${display.width}`, `/h:${display.height}`] : ["/f"];
  return [`/v:${host}:${port}`, ...size];
}

export function buildRdpFileContent(host: string, port: number, username: string, display: ResolvedRdpDisplay): string {
  // An adaptive desktop also opens in a window, mode 1. Mode 2 is full screen.
  const inWindow = display.customResolution || display.adaptive;
  // Line breaks are taken out of the user name, since each line of a profile is a setting of its
  // own.
  const lines = [
    `full address:s:${host}:${port}`,
    `username:s:${username.replace(/[\r\n]/g, "")}`,
    `screen mode id:i:${inWindow ? 1 : 2}`,
    `desktopwidth:i:${display.width}`,
    `desktopheight:i:${display.height}`,
    "session bpp:i:32",
    "redirectclipboard:i:1",
    "redirectprinters:i:0",
    "redirectcomports:i:0",
    "redirectsmartcards:i:0",
    "redirectwebauthn:i:0",
    "redirectposdevices:i:0",
    `redirectdrives:i:${display.redirectDrives ? 1 : 0}`,
    `drivestoredirect:s:${display.redirectDrives ? "*" : ""}`,
    `smart sizing:i:${display.adaptive ? 1 : 0}`,
    "prompt for credentials:i:0",
  ];
  // The last line ends in CRLF too.
  return lines.map((line) => `${line}\r\n`).join("");
}
