/*
 * Makes whole records for tests out of defaults, over which the caller's changes are spread last.
 * The merge is shallow: a nested object that is passed in replaces the default one whole. The
 * default settings and the single colour schemes are shared between calls, so a test must not
 * change them in place. An unknown scheme id adds no defaults, and the cast hides that.
 */
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { SshKeyRecord } from "../../bridge/records/keys.ts";
import type { ColorScheme } from "../../bridge/records/settings.ts";
import type { ConfigBackupSource } from "../../renderer/backup/sections.ts";

/** A saved connection that nobody connects to. */
export const connection = (changes: Partial<ConnectionConfig> = {}): ConnectionConfig => ({
  id: "web",
  name: "web-01",
  type: "ssh",
  host: "192.0.2.1",
  port: 22,
  username: "deploy",
  authMethod: "password",
  ...changes,
});

/**
 * Two keys in one test need ids of their own, since the default is fixed.
 */
export const sshKey = (changes: Partial<SshKeyRecord> = {}): SshKeyRecord => ({
  id: "key",
  name: "deploy",
  type: "ed25519",
  bits: 256,
  privateKey: "private",
  publicKey: "public",
  createdAt: 1,
  updatedAt: 1,
  ...changes,
});

/** A built-in colour scheme with changes. */
export const scheme = (builtinId: string, changes: Partial<ColorScheme> = {}) =>
  ({ ...defaultSchemes.find(({ id }) => id === builtinId), ...changes }) as ColorScheme;

/** The data of a new installation, with changes. */
export const backupSource = (changes: Partial<ConfigBackupSource> = {}): ConfigBackupSource => ({
  connections: [],
  folders: [],
  settings: DEFAULT_SETTINGS,
  colorSchemes: [...defaultSchemes],
  quickCommands: [],
  quickCommandGroups: [],
  commandHistory: [],
  uiPreferences: {},
  sshKeys: [],
  ...changes,
});
