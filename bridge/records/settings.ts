import { z } from "zod";
import { MAX_BOOKMARKS, MAX_REMOTE_PATH_LENGTH, MAX_TRANSFER_RATE_LIMIT } from "../limits.ts";
import { carryingRecord, hasLineBreak, identifier, port, remotePath, storedSecret, text } from "./rules.ts";

const algorithmList = z.array(text(128)).max(128).optional();
const picturePath = text(32_768);

const algorithmsSchema = carryingRecord({ cipher: algorithmList, kex: algorithmList, hmac: algorithmList });

const terminalSchema = carryingRecord({
  fontFamily: text(256, 1),
  fontFamilyCN: text(256, 1),
  fontSize: z.number().min(6).max(72),
  fontWeight: z.enum(["normal", "bold"]),
  lineHeight: z.number().min(0.5).max(3),
  letterSpacing: z.number().min(0).max(20),
  scrollback: z.int().min(0).max(1_000_000),
  cursorStyle: z.enum(["block", "underline", "beam"]),
  cursorBlink: z.boolean(),
  cursorColor: text(128),
  smoothRendering: z.boolean(),
  /** A built-in picture's file name or the path of the user's own; empty or null for none. */
  backgroundImage: picturePath.nullish(),
  customBackgroundImage: picturePath.nullish(),
  customBackgroundImages: z.array(picturePath).max(64).optional(),
  backgroundBlur: z.number().min(0).max(100),
  backgroundOpacity: z.number().min(0).max(1),
  backgroundTone: z.enum(["auto", "light", "dark"]).optional(),
  textShadow: z.boolean(),
  copyOnSelect: z.boolean(),
  rightClickPaste: z.boolean(),
  bellEnabled: z.boolean(),
  bellSound: z.boolean(),
});

const sshDefaultsSchema = carryingRecord({
  defaultPort: port,
  /** Seconds between probes. */
  keepAliveInterval: z.number().min(0).max(86_400),
  compression: z.boolean(),
  algorithms: algorithmsSchema,
});

/** Bytes per second, 0 for no limit. */
export const transferRateLimit = z.number().min(0).max(MAX_TRANSFER_RATE_LIMIT);

const fileManagerSchema = carryingRecord({
  defaultLocalPath: text(32_768),
  defaultRemotePath: text(MAX_REMOTE_PATH_LENGTH),
  askDownloadLocation: z.boolean(),
  /** Remote folders by the id of their connection. */
  bookmarks: z.record(text(128), z.array(remotePath).max(MAX_BOOKMARKS)).optional(),
  transferRateLimit: transferRateLimit.optional(),
});

const globalProxySchema = carryingRecord({
  enabled: z.boolean(),
  type: z.enum(["socks5", "http"]),
  host: text(253).refine((value) => !hasLineBreak(value)),
  port,
  username: text(256).optional(),
  password: storedSecret.optional(),
});

const windowSchema = carryingRecord({
  width: z.int().min(200).max(16_384),
  height: z.int().min(200).max(16_384),
  maximized: z.boolean(),
  x: z.number().optional(),
  y: z.number().optional(),
});

export const appSettingsSchema = carryingRecord({
  theme: z.enum(["light", "dark"]),
  language: z.enum(["zh-CN", "en-US"]),
  appearance: carryingRecord({ effectsEnabled: z.boolean().optional() }).optional(),
  colorSchemeId: text(256),
  terminal: terminalSchema,
  ssh: sshDefaultsSchema,
  sftp: fileManagerSchema,
  proxy: globalProxySchema,
  window: windowSchema,
  keyboardShortcuts: z.record(z.string(), z.string()),
  lastExePath: text(32_768).optional(),
  lastSeenVersion: text(64).optional(),
});

const color = text(128).regex(/^#(?:[0-9a-f]{3}|[0-9a-f]{6}|[0-9a-f]{8})$/i, {
  error: "色值必须是 #RGB / #RRGGBB / #RRGGBBAA 形式",
});

export const colorSchemeSchema = z.strictObject({
  id: identifier,
  name: text(256, 1),
  foreground: color,
  background: color,
  selection: color,
  cursor: color,
  cursorAccent: color,
  black: color,
  red: color,
  green: color,
  yellow: color,
  blue: color,
  magenta: color,
  cyan: color,
  white: color,
  brightBlack: color,
  brightRed: color,
  brightGreen: color,
  brightYellow: color,
  brightBlue: color,
  brightMagenta: color,
  brightCyan: color,
  brightWhite: color,
});

export type AppSettings = z.infer<typeof appSettingsSchema>;
export type SshAlgorithms = z.infer<typeof algorithmsSchema>;
export type ColorScheme = z.infer<typeof colorSchemeSchema>;
