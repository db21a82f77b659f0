import { z } from "zod";
import { MAX_HISTORY_COMMAND_LENGTH, MAX_SAVED_TOGETHER, MAX_STORED_COMMANDS } from "../limits.ts";
import { type CommandHistoryEntry, commandHistorySchema } from "../records/command-history.ts";
import {
  type ConnectionConfig,
  type ConnectionFolder,
  type ConnectionTrashItem,
  connectionFolderSchema,
  connectionInputSchema,
} from "../records/connections.ts";
import { type SshKeyRecord, sshKeyRecordSchema, sshKeyTypeSchema } from "../records/keys.ts";
import {
  type QuickCommand,
  type QuickCommandGroup,
  quickCommandGroupSchema,
  quickCommandSchema,
} from "../records/quick-commands.ts";
import { atMost, identifier, storedSecret, text } from "../records/rules.ts";
import { type AppSettings, appSettingsSchema, type ColorScheme, colorSchemeSchema } from "../records/settings.ts";
import type { StoredData } from "../records/stored-data.ts";
import {
  type CredentialBundle,
  credentialBundleSchema,
  type SecretTranslationResult,
  type TrustedDeviceInfo,
  type VaultStatus,
  vaultPasswordSchema,
} from "../records/vault.ts";
import { capped, event, MIB, message, request, returns } from "./declare.ts";

const connection = connectionInputSchema as z.ZodType<ConnectionConfig>;
const quickCommands = z.array(quickCommandSchema).max(10_000);
const quickCommandGroups = z.array(quickCommandGroupSchema).max(10_000);
const historyEntries = z.array(commandHistorySchema).max(MAX_STORED_COMMANDS);
const connectionList = capped(32 * MIB, "connections", z.array(connection).max(MAX_SAVED_TOGETHER));
const folderList = capped(4 * MIB, "folders", z.array(connectionFolderSchema).max(10_000));
const settings = capped(5 * MIB, "settings", appSettingsSchema);
const colorSchemes = capped(4 * MIB, "color schemes", z.array(colorSchemeSchema).max(1000));
const wholeHistory = capped(2 * MIB, "command history", historyEntries);
const sshKey = capped(3 * MIB, "SSH key", sshKeyRecordSchema);
const historyCommand = atMost(
  MAX_HISTORY_COMMAND_LENGTH,
  z.string({ error: "Invalid command history key" }),
  "Invalid command history key",
);
const pageStorage = capped(8 * MIB, "page storage", z.record(text(128), z.string()));
const currentVaultPassword = text(1024);
const savedConnection = capped(2 * MIB, "connection", connection);
const commandList = capped(10 * MIB, "quick commands", quickCommands);
const groupList = capped(10 * MIB, "quick commands", quickCommandGroups);

/*
 * A window saves from the copy that it shows, which may be old. It sends that copy along: by it the core tells what the
 * window has changed, and leaves alone what others have stored meanwhile. Without it the new value replaces the old.
 */

export const storeChannels = {
  STORE_GET_CONNECTIONS: request("store:get-connections", "store.getConnections", [], returns<ConnectionConfig[]>()),
  STORE_SAVE_CONNECTION: request(
    "store:save-connection",
    "store.saveConnection",
    [savedConnection, savedConnection.optional()],
    returns(),
  ),
  STORE_SAVE_CONNECTIONS: request(
    "store:save-connections",
    "store.saveConnections",
    [connectionList, connectionList.optional()],
    returns(),
  ),
  STORE_DELETE_CONNECTION: request("store:delete-connection", "store.deleteConnection", [identifier], returns()),
  STORE_GET_FOLDERS: request("store:get-folders", "store.getFolders", [], returns<ConnectionFolder[]>()),
  STORE_SAVE_FOLDERS: request(
    "store:save-folders",
    "store.saveFolders",
    [folderList, folderList.optional()],
    returns(),
  ),
  STORE_TRASH_FOLDER: request("store:trash-folder", "store.trashFolder", [identifier], returns()),
  STORE_GET_CONNECTION_TRASH: request(
    "store:get-connection-trash",
    "store.getConnectionTrash",
    [],
    returns<ConnectionTrashItem[]>(),
  ),
  STORE_RESTORE_CONNECTION_TRASH: request(
    "store:restore-connection-trash",
    "store.restoreConnectionTrash",
    [identifier],
    returns(),
  ),
  STORE_DELETE_CONNECTION_TRASH: request(
    "store:delete-connection-trash",
    "store.deleteConnectionTrash",
    [identifier],
    returns(),
  ),
  STORE_EMPTY_CONNECTION_TRASH: request("store:empty-connection-trash", "store.emptyConnectionTrash", [], returns()),
  STORE_GET_SETTINGS: request("store:get-settings", "store.getSettings", [], returns<AppSettings>()),
  STORE_SAVE_SETTINGS: request("store:save-settings", "store.saveSettings", [settings, settings.optional()], returns()),
  STORE_GET_QUICK_CMDS: request("store:get-quick-cmds", "store.getQuickCommands", [], returns<QuickCommand[]>()),
  STORE_SAVE_QUICK_CMDS: request(
    "store:save-quick-cmds",
    "store.saveQuickCommands",
    [capped(8 * MIB, "quick commands", quickCommands), commandList.optional()],
    returns(),
  ),
  STORE_GET_QUICK_CMD_GROUPS: request(
    "store:get-quick-cmd-groups",
    "store.getQuickCommandGroups",
    [],
    returns<QuickCommandGroup[]>(),
  ),
  /** Its handler measures commands and groups together. */
  STORE_SAVE_QUICK_CMD_ALL: request(
    "store:save-quick-cmd-all",
    "store.saveQuickCommandAll",
    [commandList, groupList, z.object({ commands: commandList, groups: groupList }).optional()],
    returns(),
  ),
  STORE_GET_COLOR_SCHEMES: request("store:get-color-schemes", "store.getColorSchemes", [], returns<ColorScheme[]>()),
  STORE_SAVE_COLOR_SCHEMES: request(
    "store:save-color-schemes",
    "store.saveColorSchemes",
    [colorSchemes, colorSchemes.optional()],
    returns(),
  ),
  STORE_RESET_COLOR_SCHEMES: request(
    "store:reset-color-schemes",
    "store.resetColorSchemes",
    [],
    returns<ColorScheme[]>(),
  ),
  STORE_GET_COMMAND_HISTORY: request(
    "store:get-command-history",
    "store.getCommandHistory",
    [],
    returns<CommandHistoryEntry[]>(),
  ),
  STORE_SAVE_COMMAND_HISTORY: request(
    "store:save-command-history",
    "store.saveCommandHistory",
    [wholeHistory],
    returns(),
  ),
  STORE_APPEND_COMMAND_HISTORY: request(
    "store:append-command-history",
    "store.appendCommandHistory",
    [capped(2 * MIB, "command history append", historyEntries)],
    returns(),
  ),
  STORE_REMOVE_COMMAND_HISTORY: request(
    "store:remove-command-history",
    "store.removeCommandHistory",
    [historyCommand],
    returns(),
  ),
  STORE_KEEP_PAGE_STORAGE: message("store:keep-page-storage", "store.keepPageStorage", [pageStorage]),
  STORE_CLEAR_COMMAND_HISTORY: request("store:clear-command-history", "store.clearCommandHistory", [], returns()),
  /**
   * Stores nothing. It fails if one of the requests that save these would, so that an import can stop before its first.
   */
  STORE_CHECK_IMPORT: request(
    "store:check-import",
    "store.checkImport",
    [
      z
        .object({
          connections: connectionList,
          folders: folderList,
          settings,
          colorSchemes,
          quickCommands,
          quickCommandGroups,
          commandHistory: wholeHistory,
          sshKeys: z.array(sshKey),
        })
        .partial(),
    ],
    returns(),
  ),
  STORE_CHANGED: event("store:changed", "store.onChanged", returns<[name: StoredData]>()),
  STORE_COMMAND_HISTORY_CHANGED: event(
    "store:command-history-changed",
    "store.onCommandHistoryChanged",
    returns<[items: CommandHistoryEntry[]]>(),
  ),
};

export const vaultChannels = {
  VAULT_STATUS: request("vault:status", "vault.status", [], returns<VaultStatus>()),
  /** Unlike the status, it makes a locked key ring ask the user for its password. */
  VAULT_OPEN_KEY_RING: request("vault:open-key-ring", "vault.openKeyRing", [], returns<VaultStatus>()),
  VAULT_SETUP_AUTO: request("vault:setup-auto", "vault.setupAuto", [], returns()),
  VAULT_SETUP: request("vault:setup", "vault.setup", [vaultPasswordSchema], returns()),
  VAULT_UNLOCK: request("vault:unlock", "vault.unlock", [currentVaultPassword], returns()),
  VAULT_CHANGE_PASSWORD: request(
    "vault:change-password",
    "vault.changePassword",
    [currentVaultPassword, vaultPasswordSchema],
    returns(),
  ),
  /** For a user who has forgotten the password. It takes none, but only where the vault opens by itself. */
  VAULT_REPLACE_PASSWORD: request("vault:replace-password", "vault.replacePassword", [vaultPasswordSchema], returns()),
  VAULT_LIST_DEVICES: request("vault:list-devices", "vault.listDevices", [], returns<TrustedDeviceInfo[]>()),
  VAULT_REVOKE_DEVICE: request("vault:revoke-device", "vault.revokeDevice", [identifier], returns()),
  VAULT_RESET_UNRECOVERABLE: request("vault:reset-unrecoverable", "vault.resetUnrecoverable", [], returns()),
  VAULT_EXPORT_BUNDLE: request(
    "vault:export-bundle",
    "vault.exportBundle",
    [vaultPasswordSchema],
    returns<CredentialBundle>(),
  ),
  VAULT_TRANSLATE_SECRETS: request(
    "vault:translate-secrets",
    "vault.translateSecrets",
    [vaultPasswordSchema, credentialBundleSchema, z.array(storedSecret).max(20_000)],
    returns<SecretTranslationResult>(),
  ),
};

export const keystoreChannels = {
  KEYSTORE_LIST: request("keystore:list", "keystore.list", [], returns<SshKeyRecord[]>()),
  KEYSTORE_LIST_FOR_BACKUP: request(
    "keystore:list-for-backup",
    "keystore.listForBackup",
    [],
    returns<SshKeyRecord[]>(),
  ),
  KEYSTORE_SAVE: request("keystore:save", "keystore.save", [sshKey], returns()),
  KEYSTORE_DELETE: request("keystore:delete", "keystore.delete", [identifier], returns()),
  KEYSTORE_GENERATE: request(
    "keystore:generate",
    "keystore.generate",
    [text(256, 1), sshKeyTypeSchema, z.int().min(256).max(16_384), storedSecret.optional()],
    returns<SshKeyRecord>(),
  ),
};
