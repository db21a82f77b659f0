import { randomBytes } from "node:crypto";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import type {
  CredentialBundle,
  SecretTranslationResult,
  TrustedDeviceInfo,
  VaultStatus,
} from "../../../bridge/records/vault.ts";
import { PORTABLE_PREFIX } from "../../../bridge/stored-secrets.ts";
import type { SecureStorage } from "../../../desktop/types.ts";
import type { JsonStore } from "../../utils/json-store.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { SerialQueue } from "../../utils/serial-queue.ts";
import { keepCopy } from "../../utils/set-aside.ts";
import { KEY_LENGTH, open, SCRYPT_PARAMETERS, seal, unwrapKey, type WrappedKey, wrapKey } from "./sealed-text.ts";
import {
  byLastUse,
  createDeviceRecord,
  type DeviceRecord,
  getDeviceRecords,
  openDeviceRecord,
  touchDevice,
  type VaultMetadata,
  withDevices,
} from "./trusted-devices.ts";

export const VAULT_FILE_KINDS = { metadata: "record" } as const;

/**
 * Owns the data key under which every secret at rest is sealed. The key is in memory only; on the disk it lies wrapped
 * for each trusted device, and under the recovery password where one is set.
 */
export class CredentialVault {
  readonly #file: JsonStore;
  readonly #secureStorage: SecureStorage;
  /** An operation may wait for a key derivation between reading the metadata and replacing it. */
  readonly #operations = new SerialQueue();
  #dataKey: Buffer | undefined;
  #currentDeviceId: string | undefined;

  constructor(file: JsonStore, secureStorage: SecureStorage) {
    this.#file = file;
    this.#secureStorage = secureStorage;
    this.#tryAutoUnlock();
  }

  get isUnlocked(): boolean {
    return this.#dataKey !== undefined;
  }

  status(): Promise<VaultStatus> {
    return this.#operations.run(() => {
      this.#tryAutoUnlock(); // the system's key ring may have been locked itself until now
      const metadata = this.#metadata;
      const devices = getDeviceRecords(metadata);
      const { isAvailable, isBeingOpened } = this.#secureStorage;
      return {
        configured: metadata !== undefined,
        unlocked: this.isUnlocked,
        keyRing: isAvailable ? "open" : isBeingOpened ? "asking" : "locked",
        autoUnlockAvailable: devices.length > 0,
        portableRecoveryAvailable: recoveryWrap(metadata) !== undefined,
        deviceCount: devices.length,
        currentDeviceId: this.#currentDeviceId,
      };
    });
  }

  /** Waits for the key ring, without keeping the user from opening the vault with the password meanwhile. */
  async openKeyRing(): Promise<VaultStatus> {
    await this.#secureStorage.retry();
    return this.status();
  }

  /** The most recently used device first. */
  listDevices(): TrustedDeviceInfo[] {
    return byLastUse(getDeviceRecords(this.#metadata)).map(({ id, name, addedAt, lastUsedAt }) => ({
      id,
      name,
      addedAt,
      lastUsedAt,
      current: id === this.#currentDeviceId,
    }));
  }

  revokeDevice(id: string): Promise<void> {
    return this.#operations.run(async () => {
      if (id === this.#currentDeviceId) throw coreFailure("不能撤销当前正在使用的设备");
      const metadata = this.#requireMetadata();
      const remaining = getDeviceRecords(metadata).filter((device) => device.id !== id);
      await this.#write(withDevices(metadata, remaining));
    });
  }

  /** Sets the vault up for this computer, without a password. A vault that exists stays as it is, also when locked. */
  setupAuto(): Promise<void> {
    return this.#operations.run(() => this.#setupAuto());
  }

  /** Replaces a vault that nobody can open any more. What was sealed under its key is lost. */
  resetAuto(): Promise<void> {
    return this.#operations.run(async () => {
      await this.#secureStorage.retry();
      this.#tryAutoUnlock();
      if (this.isUnlocked || this.#metadata?.wrappedKey) throw coreFailure("当前凭据库不允许无恢复重置");
      if (!this.#secureStorage.isAvailable) await this.#secureStorage.giveUpKeyRing();
      await this.#startWithoutPassword();
    });
  }

  /** Sets the vault up with a recovery password, by which other computers can open it too. */
  setup(password: string): Promise<void> {
    return this.#operations.run(async () => {
      if (this.#metadata) throw coreFailure("凭据库已经初始化");
      await this.#startWith(randomBytes(KEY_LENGTH), password);
    });
  }

  unlock(password: string): Promise<void> {
    return this.#operations.run(() => this.#unlock(password));
  }

  /** The data key stays the same, so every stored secret does too. */
  changePassword(currentPassword: string, newPassword: string): Promise<void> {
    return this.#operations.run(async () => {
      if (this.#requireMetadata().wrappedKey) await this.#unlock(currentPassword);
      await this.#setRecoveryPassword(newPassword);
    });
  }

  /**
   * Sets a new recovery password for a user who has forgotten it, if this computer opens the vault without it. The data
   * key stays the same. Earlier backups, and copies of the vault on other computers, keep the password that they have.
   */
  replacePassword(newPassword: string): Promise<void> {
    return this.#operations.run(async () => {
      const dataKey = this.#requireKey();
      const opens = (device: DeviceRecord) => {
        const key = openDeviceRecord(this.#secureStorage, device);
        const isSame = key?.equals(dataKey);
        key?.fill(0);
        return isSame;
      };
      const devices = getDeviceRecords(this.#requireMetadata());
      if (!this.#secureStorage.isAvailable || !devices.some(opens))
        throw coreFailure("这台电脑无法自动解锁凭据库，需要输入当前的凭据密码");
      await this.#setRecoveryPassword(newPassword);
    });
  }

  /** The data key under a password, for a backup. The password is the vault's recovery password, or becomes it. */
  exportBundle(password: string): Promise<CredentialBundle> {
    return this.#operations.run(async () => {
      if (!this.isUnlocked) await this.#setupAuto();
      const dataKey = this.#requireKey();
      if (this.#metadata?.wrappedKey) await this.#unlock(password);
      else await this.#setRecoveryPassword(password);
      const { salt, wrappedKey } = await wrapKey(password, dataKey);
      return { kdf: { salt, ...SCRYPT_PARAMETERS }, wrappedDataKey: wrappedKey };
    });
  }

  /**
   * Makes the secrets of a backup readable here. An unlocked vault seals them again under its own key; a locked one
   * takes over the backup's key and password, so that they are good as they are.
   */
  translateSecrets(password: string, bundle: CredentialBundle, secrets: string[]): Promise<SecretTranslationResult> {
    return this.#operations.run(async () => {
      const wrapped = { salt: bundle.kdf.salt, wrappedKey: bundle.wrappedDataKey };
      const bundleKey = await unwrapKey(password, wrapped);
      if (!bundleKey) throw coreFailure("凭据密码错误，或该备份的凭据包已损坏");
      if (!this.#dataKey) {
        await this.#startWith(bundleKey, password);
        return { adopted: true, secrets, skippedSlots: [] };
      }
      const dataKey = this.#dataKey;
      const translated = secrets.map((secret) => translateSecret(secret, bundleKey, dataKey));
      bundleKey.fill(0);
      const skippedSlots = translated.flatMap((secret, slot) => (secret === null ? [slot] : []));
      return { adopted: false, secrets: translated, skippedSlots };
    });
  }

  encrypt(text: string): string {
    return sealSecret(this.#requireKey(), Buffer.from(text, "utf8"));
  }

  decrypt(secret: string): string {
    if (!isPortable(secret)) throw coreFailure("不是便携凭据格式");
    return openSecret(this.#requireKey(), secret).toString("utf8");
  }

  get #metadata(): VaultMetadata | undefined {
    return this.#file.read().metadata as VaultMetadata | undefined;
  }

  #write(metadata: VaultMetadata): Promise<void> {
    return this.#file.change((content) => {
      content.metadata = metadata;
    });
  }

  #requireMetadata(): VaultMetadata {
    const metadata = this.#metadata;
    if (!metadata) throw coreFailure("凭据库尚未初始化");
    return metadata;
  }

  #requireKey(): Buffer {
    if (!this.#dataKey) throw coreFailure("凭据库尚未解锁");
    return this.#dataKey;
  }

  #tryAutoUnlock(): void {
    if (this.isUnlocked || !this.#secureStorage.isAvailable) return;
    try {
      const metadata = this.#metadata;
      for (const device of getDeviceRecords(metadata)) {
        const dataKey = openDeviceRecord(this.#secureStorage, device);
        if (!dataKey || !metadata) continue;
        this.#dataKey = dataKey;
        this.#currentDeviceId = device.id;
        const touched = touchDevice(metadata, device);
        // Only the date of the last use is at stake; the next start writes it again.
        if (touched) this.#write(touched).catch((error) => debugLog("vault", messageOf(error)));
        return;
      }
    } catch (error) {
      debugLog("vault", messageOf(error)); // stays locked, and the next operation meets the same failure
    }
  }

  async #setupAuto(): Promise<void> {
    if (!this.#metadata) await this.#startWithoutPassword();
  }

  async #startWithoutPassword(): Promise<void> {
    if (!this.#secureStorage.isAvailable) throw coreFailure("当前系统无法使用安全自动登录");
    await this.#startWith(randomBytes(KEY_LENGTH));
  }

  /** Begins with this key and this computer alone. The record of a vault that is replaced is kept in a copy. */
  async #startWith(dataKey: Buffer, password?: string): Promise<void> {
    try {
      const recovery = password === undefined ? undefined : await wrapKey(password, dataKey);
      // Where the system keeps no secrets, the password alone opens the vault.
      const isPasswordOnly = recovery !== undefined && !this.#secureStorage.isAvailable;
      const devices = isPasswordOnly ? [] : [createDeviceRecord(this.#secureStorage, dataKey)];
      if (this.#metadata) keepCopy(this.#file.path, "replaced");
      await this.#write(withDevices({ version: 0, ...recovery }, devices));
      this.#dataKey = Buffer.from(dataKey);
      this.#currentDeviceId = devices[0]?.id;
    } finally {
      dataKey.fill(0);
    }
  }

  async #unlock(password: string): Promise<void> {
    const metadata = this.#requireMetadata();
    const recovery = recoveryWrap(metadata);
    if (!recovery) throw coreFailure("此凭据库未设置跨电脑恢复密码");
    const dataKey = await unwrapKey(password, recovery);
    if (!dataKey) throw coreFailure("凭据密码错误或凭据库已损坏");
    this.#dataKey ??= Buffer.from(dataKey);
    try {
      if (!this.#currentDeviceId && this.#secureStorage.isAvailable) {
        const device = createDeviceRecord(this.#secureStorage, dataKey);
        await this.#write(withDevices(metadata, byLastUse([...getDeviceRecords(metadata), device])));
        this.#currentDeviceId = device.id;
      }
    } catch (error) {
      debugLog("vault", messageOf(error)); // on a full disk the vault opens too, and the next start asks again
    } finally {
      dataKey.fill(0);
    }
  }

  async #setRecoveryPassword(password: string): Promise<void> {
    const recovery = await wrapKey(password, this.#requireKey());
    const metadata = this.#requireMetadata();
    await this.#write({ ...withDevices(metadata, getDeviceRecords(metadata)), ...recovery });
  }
}

export const isPortable = (secret: string): boolean => secret.startsWith(PORTABLE_PREFIX);

const sealSecret = (key: Buffer, plain: Buffer): string => PORTABLE_PREFIX + seal(key, plain);
const openSecret = (key: Buffer, secret: string): Buffer => open(key, secret.slice(PORTABLE_PREFIX.length));

/** Returns null for a secret that the backup's key does not open. The user has to enter it again. */
function translateSecret(secret: string, bundleKey: Buffer, dataKey: Buffer): string | null {
  if (secret === "") return secret;
  if (!isPortable(secret)) return null;
  try {
    const plain = openSecret(bundleKey, secret);
    const translated = sealSecret(dataKey, plain);
    plain.fill(0);
    return translated;
  } catch {
    return null;
  }
}

function recoveryWrap(metadata: VaultMetadata | undefined): WrappedKey | undefined {
  const { salt, wrappedKey } = metadata ?? {};
  return salt && wrappedKey ? { salt, wrappedKey } : undefined;
}
