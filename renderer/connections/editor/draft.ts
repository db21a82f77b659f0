import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import type { AppSettings } from "../../../bridge/records/settings.ts";
import { generateId } from "../../state/generate-id.ts";
import { proxyJumpIdentity, redactStoredSecrets } from "./connection-secrets.ts";
import { normalizeRdpDisplay } from "./rdp-display.ts";

/** What the form holds: the record, and the texts of its number fields that are not in the record yet. */
export interface ConnectionDraft {
  config: ConnectionConfig;
  /** The text of the port field. */
  portInput: string;
  /** By the id of the field. */
  numberDrafts: Record<string, string>;
}

export type SshDefaults = AppSettings["ssh"] | undefined;

/** Bounds of number fields, both included. */
export type Range = readonly [min: number, max: number];
export const PORT_RANGE: Range = [1, 65_535];
export const KEEP_ALIVE_RANGE: Range = [0, 86_400];
export const CONNECT_TIMEOUT_RANGE: Range = [1000, 300_000];

export const defaultSshPort = (ssh: SshDefaults): number => ssh?.defaultPort || 22;

export function draftOfNewConnection(ssh: SshDefaults, folderId?: string): ConnectionDraft {
  const port = defaultSshPort(ssh);
  const now = Date.now();
  const config: ConnectionConfig = {
    id: generateId(),
    name: "",
    type: "ssh",
    host: "",
    port,
    username: "root",
    authMethod: "password",
    password: "",
    privateKey: "",
    passphrase: "",
    encoding: "utf8",
    termType: "xterm-256color",
    keepAliveInterval: ssh?.keepAliveInterval ?? 30,
    connectTimeout: 30_000,
    autoReconnect: false,
    folderId,
    tunnels: [],
    createdAt: now,
    updatedAt: now,
  };
  return { config, portInput: String(port), numberDrafts: {} };
}

/** A stored connection as the form shows it: without its secrets, every jump host with an id to know it by. */
export function draftOfStoredConnection(stored: ConnectionConfig): ConnectionDraft {
  const config = redactStoredSecrets(stored);
  const { proxyJump } = stored;
  if (config.proxyJump && proxyJump) {
    config.proxyJump = config.proxyJump.map((jump, place) => ({ ...jump, id: proxyJumpIdentity(jump, place) }));
  }
  if (config.type === "rdp") config.rdp = normalizeRdpDisplay(config.rdp);
  return { config, portInput: String(config.port), numberDrafts: {} };
}

/** Gives the same text for equal states of the form. The display settings count only for Remote Desktop. */
export function serializeConnectionDraft({ config, portInput, numberDrafts }: ConnectionDraft): string {
  const rdp = config.type === "rdp" ? config.rdp : undefined;
  return JSON.stringify({ config: { ...config, rdp }, portInput, numberDrafts });
}

/** The number that a text stands for: digits and nothing else. */
export function parseBoundedInteger(text: string, [min, max]: Range): number | undefined {
  const digits = text.trim();
  const number = Number(digits);
  return /^\d+$/.test(digits) && number >= min && number <= max ? number : undefined;
}

/** What a number field comes to: the record's value, or the text typed over it; undefined when that is no number. */
export function resolveNumberDraft<Value extends number | undefined>(
  { numberDrafts }: ConnectionDraft,
  fieldId: string,
  value: Value,
  range: Range,
): Value | number | undefined {
  const text = numberDrafts[fieldId];
  return text === undefined ? value : parseBoundedInteger(text, range);
}
