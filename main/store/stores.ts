import path from "node:path";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { SecureStorage } from "../../desktop/types.ts";
import { createNamedStore, pathOfStored } from "../utils/data-directory.ts";
import { USER_DATA_DIR } from "../utils/places.ts";
import { COLOR_SCHEME_DEFAULTS, COLOR_SCHEME_FILE_KINDS, ColorSchemeStore } from "./color-scheme-store.ts";
import { CommandHistoryStore } from "./command-history-store.ts";
import { CONNECTION_FILE_KINDS, ConnectionStore } from "./connection-store.ts";
import { KEY_FILE_KINDS, KeyStore } from "./key-store.ts";
import { QUICK_COMMAND_FILE_KINDS, QuickCmdStore } from "./quick-command-store.ts";
import { openConnectionSecrets } from "./secrets/connection-secrets.ts";
import { LegacyCipher } from "./secrets/legacy-cipher.ts";
import { SecretCipher } from "./secrets/secret-cipher.ts";
import { SETTINGS_DEFAULTS, SettingsStore } from "./settings-store.ts";
import { CredentialVault, VAULT_FILE_KINDS } from "./vault/credential-vault.ts";

/** What the stores need of the desktop. */
export interface StoreServices {
  secureStorage: SecureStorage;
  trashItem(path: string): Promise<void>;
}

let provided: StoreServices | undefined;

/** Has to be called before any store is used. No store touches the disk before its first use. */
export function provideStoreServices(services: StoreServices): void {
  provided = services;
}

function services(): StoreServices {
  if (!provided) throw new Error("The stores were used before the start-up gave them what they need");
  return provided;
}

let vault: CredentialVault | undefined;

/** The one credential vault. It is opened at the first call, and opens itself where this computer is trusted. */
export function getCredentialVault(): CredentialVault {
  vault ??= new CredentialVault(
    createNamedStore("credential-vault", { kinds: VAULT_FILE_KINDS }),
    services().secureStorage,
  );
  return vault;
}

const { ZYRAVIK_LEGACY_SECRET: secret, ZYRAVIK_LEGACY_SALT: salt } = process.env;
const legacyCipher = new LegacyCipher(
  () => path.join(USER_DATA_DIR, "local-secret.json"),
  secret && salt ? { secret, salt } : undefined,
);

const cipher = new SecretCipher({
  get secureStorage() {
    return services().secureStorage;
  },
  legacyCipher,
  activeVault: () => vault,
  openVault: getCredentialVault,
});

/** Seals a plain secret in the best form that can be had now. */
export const encryptPassword = (text: string): string => cipher.encrypt(text);
/** Opens a stored secret of any form; a plain one comes back as it is. */
export const decryptPassword = (stored: string): string => cipher.decrypt(stored);
export const isEncryptedSecret = (text: string): boolean => cipher.isStored(text);
/** A copy of the connection with plain secrets, for the session or transfer that starts with it and nobody else. */
export const decryptConnectionSecrets = (config: ConnectionConfig): ConnectionConfig =>
  openConnectionSecrets(cipher, config);

export const connectionStore = new ConnectionStore(
  createNamedStore("connections", { kinds: CONNECTION_FILE_KINDS }),
  cipher,
);
export const settingsStore = new SettingsStore(createNamedStore("settings", { defaults: SETTINGS_DEFAULTS }), {
  secrets: cipher,
  trashItem: (file) => services().trashItem(file),
});
export const quickCmdStore = new QuickCmdStore(createNamedStore("quickcmds", { kinds: QUICK_COMMAND_FILE_KINDS }));
export const colorSchemeStore = new ColorSchemeStore(
  createNamedStore("colorschemes", { defaults: COLOR_SCHEME_DEFAULTS, kinds: COLOR_SCHEME_FILE_KINDS }),
);
export const keyStore = new KeyStore(createNamedStore("keystore", { kinds: KEY_FILE_KINDS }), cipher);
export const commandHistoryStore = new CommandHistoryStore(() => pathOfStored("commandHistory"));
