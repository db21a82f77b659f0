/*
 * Turns the data of an installation into the content of a backup file and reads such a file back.
 * On export the secrets are kept or removed depending on the credentials, and the sections that
 * were not chosen go last; defaults are stripped beforehand in a step of its own. On reading, the
 * text passes a chain of checks, each of which refuses it with a short code. The proxy password is
 * removed both on writing and on reading.
 */
import { isRecord, isSame } from "../../bridge/json.ts";
import { defaultSchemes } from "../../bridge/records/color-schemes.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import type { CredentialBundle } from "../../bridge/records/vault.ts";
import { redactStoredSecrets } from "../connections/editor/connection-secrets.ts";
import { withoutKeyMaterial } from "./secret-slots.ts";
import {
  type BackupData,
  CONFIG_BACKUP_SECTIONS,
  type ConfigBackupSelection,
  hasSecretSections,
  selectConfigBackupSections,
} from "./sections.ts";

const CONFIG_BACKUP_FORMAT = "zyravik-backup";
/**
 * Files are written as version 4, and versions 2 to 4 are read. Raising this makes installations
 * with the lower number answer "newer-version" to new files.
 */
const CONFIG_BACKUP_VERSION = 4;
const OLDEST_READABLE_VERSION = 2;
const CREDENTIALS_FORMAT = "zyravik-credentials";
/**
 * These belong to one computer, so they are left out even when they differ from the defaults.
 */
const LOCAL_MACHINE_SETTING_KEYS = ["window", "lastExePath", "lastSeenVersion"];

/** The file types that the dialogs for backup files offer. */
export const BACKUP_FILTERS = [{ name: "JSON", extensions: ["json"] }];

/** What another installation needs to open the sealed secrets of a backup. */
export interface BackupCredentials extends CredentialBundle {
  format: typeof CREDENTIALS_FORMAT;
  version: number;
}

/** The content of a backup file. Records that were read from a file are unchecked: the core checks them. */
export interface ConfigBackup extends Partial<BackupData> {
  format: typeof CONFIG_BACKUP_FORMAT;
  version: number;
  exportedAt: string;
  appVersion: string;
  credentialScope: "included" | "excluded";
  credentials?: BackupCredentials;
}

/**
 * Picks the two members by name, so anything else that a bundle might carry does not reach the
 * file.
 */
export const backupCredentialsOf = ({ kdf, wrappedDataKey }: CredentialBundle): BackupCredentials => ({
  format: CREDENTIALS_FORMAT,
  version: 1,
  kdf,
  wrappedDataKey,
});

/** Without credentials the backup carries no secrets. The members stand in the order in which they are written. */
export function createConfigBackup(
  source: BackupData,
  selection: ConfigBackupSelection,
  appVersion: string,
  exportedAt = new Date().toISOString(),
  credentials?: BackupCredentials,
): ConfigBackup {
  // Credentials alone are not enough: without a chosen section that can hold secrets, the scope is
  // "excluded" and the credentials are not written.
  const hasSecrets = credentials !== undefined && hasSecretSections(selection);
  // Spreading false adds nothing, so empty settings and unused credentials leave no member behind.
  const backup: ConfigBackup = {
    format: CONFIG_BACKUP_FORMAT,
    version: CONFIG_BACKUP_VERSION,
    exportedAt,
    appVersion,
    credentialScope: hasSecrets ? "included" : "excluded",
    connections: hasSecrets ? source.connections : source.connections.map(redactStoredSecrets),
    folders: source.folders,
    ...(Object.keys(source.settings).length > 0 && { settings: withoutProxyPassword(source.settings) }),
    colorSchemes: source.colorSchemes,
    quickCommands: source.quickCommands,
    quickCommandGroups: source.quickCommandGroups,
    commandHistory: source.commandHistory,
    uiPreferences: source.uiPreferences,
    sshKeys: hasSecrets ? source.sshKeys : source.sshKeys.map(withoutKeyMaterial),
    ...(hasSecrets && { credentials }),
  };
  return selectConfigBackupSections(backup, selection);
}

/** Leaves out what every installation has anyway, and the settings that belong to this computer. */
export function stripDefaultConfiguration(source: BackupData): BackupData {
  // A value such as the proxy is compared as a whole: one changed member keeps all of it.
  const settings = Object.entries(source.settings).filter(
    ([key, value]) =>
      !LOCAL_MACHINE_SETTING_KEYS.includes(key) && !isSame(value, DEFAULT_SETTINGS[key as keyof AppSettings]),
  );
  return {
    ...source,
    colorSchemes: source.colorSchemes.filter((scheme) => !isUneditedBuiltin(scheme)),
    settings: Object.fromEntries(settings),
  };
}

/**
 * The whole scheme is compared, so a changed colour under a built-in id counts as edited.
 */
export const isUneditedBuiltin = (scheme: ColorScheme): boolean =>
  defaultSchemes.some((builtin) => isSame(builtin, scheme));

/** The file holds no backup that this version can read. */
export class BackupFileError extends Error {
  readonly problem: "invalid-backup" | "newer-version" | "format-mismatch";

  constructor(problem: BackupFileError["problem"], options?: ErrorOptions) {
    super(problem, options);
    this.problem = problem;
  }
}

/**
 * Throws a BackupFileError for a text that it refuses. The order decides which reason is given:
 * version before format, and both before the sections.
 */
export function parseConfigBackup(text: string): ConfigBackup {
  // JSON.parse does not count this mark as white space and would throw on it.
  const file = parseJson(text.replace(/^\uFEFF/, "")); // some editors put this mark in front
  if (!isRecord(file) || typeof file.version !== "number" || file.version < OLDEST_READABLE_VERSION) {
    throw new BackupFileError("invalid-backup");
  }
  if (file.version > CONFIG_BACKUP_VERSION) throw new BackupFileError("newer-version");
  if (file.format !== undefined && file.format !== CONFIG_BACKUP_FORMAT) throw new BackupFileError("format-mismatch");
  const hasSoundSections = CONFIG_BACKUP_SECTIONS.every((section) => {
    // Two sections are objects and the rest are lists. A missing section is fine, since a backup
    // may hold just some of them.
    const isOfItsKind = section === "settings" || section === "uiPreferences" ? isRecord : Array.isArray;
    return file[section] === undefined || isOfItsKind(file[section]);
  });
  if (!hasSoundSections || (file.credentials !== undefined && !isCredentials(file.credentials))) {
    throw new BackupFileError("invalid-backup");
  }
  // The cast goes further than the checks: only the kind of each section is known here, not the
  // shape of its records.
  const backup = { ...file, format: CONFIG_BACKUP_FORMAT } as ConfigBackup;
  return backup.settings ? { ...backup, settings: withoutProxyPassword(backup.settings) } : backup;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch (cause) {
    throw new BackupFileError("invalid-backup", { cause });
  }
}

const isCredentials = (value: unknown): boolean =>
  isRecord(value) &&
  value.format === CREDENTIALS_FORMAT &&
  typeof value.wrappedDataKey === "string" &&
  isRecord(value.kdf);

function withoutProxyPassword(settings: Partial<AppSettings>): Partial<AppSettings> {
  // Settings from a file may have no proxy or a malformed one; they pass through as they are.
  if (!isRecord(settings.proxy)) return settings;
  // Builds a copy instead of deleting, so the caller's settings keep their password.
  const { password: _, ...proxy } = settings.proxy;
  return { ...settings, proxy };
}
