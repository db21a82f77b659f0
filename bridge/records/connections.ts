import { z } from "zod";
import type { Failure } from "../error-kinds.ts";
import { MAX_KNOWN_HOSTS } from "../limits.ts";
import {
  carryingRecord,
  hasLineBreak,
  hasWhiteSpace,
  identifier,
  labelledText,
  port,
  storedKeyText,
  storedSecret,
  text,
} from "./rules.ts";

export const MAX_CONNECTION_NAME_LENGTH = 256;

const username = text(256).refine((value) => !hasLineBreak(value), { error: "用户名格式无效" });
const authMethod = z.enum(["password", "publickey", "keyboard-interactive"]);

const knownHostSchema = carryingRecord({
  host: labelledText("主机", 253),
  port,
  hash: labelledText("主机密钥哈希", 256),
  fingerprint: labelledText("主机指纹", 256),
  keyType: text(128).optional(),
  keyBase64: text(16_384).optional(),
  acceptedAt: z.number(),
});

export const tunnelConfigSchema = carryingRecord({
  id: identifier,
  name: text(256, 1),
  type: z.enum(["local", "remote", "dynamic"]),
  localHost: text(253).optional(),
  localPort: port,
  remoteHost: text(253).optional(),
  /** A dynamic forward has no remote port and carries 0. */
  remotePort: z.int().min(0).max(65_535),
  autoStart: z.boolean(),
  active: z.boolean(),
}).refine(({ type, remotePort }) => type === "dynamic" || remotePort > 0, {
  error: "非动态隧道必须指定远端端口",
  path: ["remotePort"],
});

const proxyConfigSchema = carryingRecord({
  type: z.enum(["none", "socks5"]),
  host: text(253).refine((value) => !hasLineBreak(value)),
  port,
  username: text(256)
    .refine((value) => !hasLineBreak(value))
    .optional(),
  password: storedSecret.optional(),
});

const jumpHostSchema = carryingRecord({
  id: identifier.optional(),
  host: labelledText("跳板主机", 253).refine((value) => !hasWhiteSpace(value)),
  port,
  username: text(256).refine((value) => !hasLineBreak(value)),
  authMethod,
  password: storedSecret.optional(),
  privateKey: storedKeyText.optional(),
  passphrase: storedSecret.optional(),
  useAgent: z.boolean().optional(),
});

const rdpDisplaySchema = carryingRecord({
  /** The older form of the choice; it counts only where `resolutionMode` is missing. */
  customResolution: z.boolean().optional(),
  resolutionMode: z.enum(["auto", "preset", "custom"]).optional(),
  width: z.int().min(320).max(7680).optional(),
  height: z.int().min(200).max(4320).optional(),
  redirectDrives: z.boolean().optional(),
  adaptive: z.boolean().optional(),
});

export const connectionConfigSchema = carryingRecord({
  id: identifier,
  name: labelledText("连接名称", MAX_CONNECTION_NAME_LENGTH),
  type: z.enum(["ssh", "rdp"]),
  host: labelledText("主机", 253).refine((value) => !hasWhiteSpace(value), { error: "主机格式无效" }),
  port,
  username,
  authMethod,
  password: storedSecret.optional(),
  privateKey: storedKeyText.optional(),
  passphrase: storedSecret.optional(),
  knownHosts: z.array(knownHostSchema).max(MAX_KNOWN_HOSTS).optional(),
  encoding: text(64, 1).optional(),
  termType: text(128, 1).optional(),
  /** Seconds between probes. */
  keepAliveInterval: z.number().min(0).max(86_400).optional(),
  compression: z.boolean().optional(),
  /** Milliseconds. */
  connectTimeout: z.int().min(1000).max(300_000).optional(),
  autoReconnect: z.boolean().optional(),
  folderId: identifier.optional(),
  sortOrder: z.number().optional(),
  tunnels: z.array(tunnelConfigSchema).max(256).optional(),
  createdAt: z.number().optional(),
  updatedAt: z.number().optional(),
  lastConnectedAt: z.number().optional(),
  proxy: proxyConfigSchema.optional(),
  useAgent: z.boolean().optional(),
  agentForward: z.boolean().optional(),
  proxyJump: z.array(jumpHostSchema).max(16).optional(),
  logSession: z.boolean().optional(),
  rdp: rdpDisplaySchema.optional(),
});

export const connectionFolderSchema = z.strictObject({
  id: identifier,
  name: text(256, 1),
  parentId: identifier.nullable(),
  expanded: z.boolean(),
  sortOrder: z.number().optional(),
});

export type KnownHostEntry = z.infer<typeof knownHostSchema>;
export type TunnelConfig = z.infer<typeof tunnelConfigSchema>;
/** A forward of a session as it is at present. */
export interface ListedTunnel extends TunnelConfig {
  /** Whether it will be started as soon as its port is free. */
  isWaiting?: boolean;
  /** Why it has not started, or why its connections fail. */
  problem?: Failure;
}
export type ProxyConfig = z.infer<typeof proxyConfigSchema>;
export type JumpHostConfig = z.infer<typeof jumpHostSchema>;
export type RdpDisplay = z.infer<typeof rdpDisplaySchema>;
export type ConnectionConfig = z.infer<typeof connectionConfigSchema>;
export type ConnectionFolder = z.infer<typeof connectionFolderSchema>;

/** Saved connections, and the folders that they lie in. */
export interface ConnectionLibrary {
  connections: ConnectionConfig[];
  folders: ConnectionFolder[];
}
export type ConnectionTrashItem = { trashId: string; deletedAt: number } & (
  | { kind: "connection"; connection: ConnectionConfig }
  | { kind: "folder"; rootFolderId: string; folders: ConnectionFolder[]; connections: ConnectionConfig[] }
);

/** Reads a connection as pages and the store pass it on: there, an empty folder id means the top level. */
export const connectionInputSchema = z.preprocess((value) => {
  if (typeof value !== "object" || value === null || (value as { folderId?: unknown }).folderId !== "") return value;
  const { folderId: _, ...topLevel } = value as Record<string, unknown>;
  return topLevel;
}, connectionConfigSchema);
