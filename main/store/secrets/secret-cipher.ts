import { coreFailure } from "../../../bridge/error-kinds.ts";
import { isLegacyFormat, isStoredSecret, SAFE_PREFIX } from "../../../bridge/stored-secrets.ts";
import type { SecureStorage } from "../../../desktop/types.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { type CredentialVault, isPortable } from "../vault/credential-vault.ts";
import type { LegacyCipher } from "./legacy-cipher.ts";

export interface SecretCipherParts {
  secureStorage: SecureStorage;
  legacyCipher: LegacyCipher;
  /** The vault if it has been opened already. */
  activeVault(): CredentialVault | undefined;
  openVault(): CredentialVault;
}

/** What a store needs to keep secrets. */
export type SecretForms = Pick<SecretCipher, "seal" | "reseal" | "leaveOutLost" | "isVaultUnlocked">;

/**
 * Seals and opens the secrets that are kept at rest. A new secret gets the best form that can be had at that moment:
 * the vault's, else that of the user's secure storage, else one under a key of this computer.
 */
export class SecretCipher {
  readonly #parts: SecretCipherParts;

  constructor(parts: SecretCipherParts) {
    this.#parts = parts;
  }

  encrypt(text: string): string {
    const { secureStorage, legacyCipher, activeVault } = this.#parts;
    const vault = activeVault();
    if (vault?.isUnlocked) return vault.encrypt(text);
    if (secureStorage.isAvailable) return SAFE_PREFIX + secureStorage.encrypt(text).toString("base64");
    return legacyCipher.encrypt(text);
  }

  /** Gives back a text that is no stored secret: it is what the user has just typed. */
  decrypt(secret: string): string {
    const { secureStorage, legacyCipher, openVault } = this.#parts;
    if (secret === "") return "";
    if (isPortable(secret)) return openVault().decrypt(secret);
    if (secret.startsWith(SAFE_PREFIX)) {
      if (!secureStorage.isAvailable) throw coreFailure("当前系统无法解密已保存的凭据");
      return secureStorage.decrypt(Buffer.from(secret.slice(SAFE_PREFIX.length), "base64"));
    }
    if (isLegacyFormat(secret)) return legacyCipher.decrypt(secret);
    return this.#openBareForm(secret) ?? secret;
  }

  isStored(text: string): boolean {
    return text !== "" && (isStoredSecret(text) || this.#openBareForm(text) !== undefined);
  }

  get isVaultUnlocked(): boolean {
    return this.#parts.activeVault()?.isUnlocked ?? false;
  }

  /** Gives a plain secret its stored form, and a stored one back as it is. */
  seal(secret: string): string {
    return secret === "" || this.isStored(secret) ? secret : this.encrypt(secret);
  }

  /**
   * Seals a secret of any form in the best one that is available now. One in the vault's form stays as it is, and so
   * does one that cannot be opened: the rest of what the user stored must not suffer from it.
   */
  reseal(secret: string, label: string): string {
    if (secret === "" || isPortable(secret)) return secret;
    try {
      return this.encrypt(this.decrypt(secret));
    } catch (error) {
      debugLog("migration", `Failed to migrate ${label}: ${messageOf(error)}`);
      return secret;
    }
  }

  /**
   * The secret as pages get it: an empty one if it was sealed by another vault than the one that is open. So the user is
   * asked for it, and a backup can bring it back. It stays stored, in case the file of its vault turns up again.
   */
  leaveOutLost(secret: string): string {
    if (!isPortable(secret) || !this.isVaultUnlocked) return secret;
    try {
      this.decrypt(secret);
      return secret;
    } catch {
      return "";
    }
  }

  /** Earlier versions stored what the secure storage gave without any mark. */
  #openBareForm(text: string): string | undefined {
    if (!this.#parts.secureStorage.isAvailable) return undefined;
    try {
      return this.#parts.secureStorage.decrypt(Buffer.from(text, "base64"));
    } catch {
      return undefined;
    }
  }
}
