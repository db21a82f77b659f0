import { createHash, randomUUID } from "node:crypto";
import os from "node:os";
import { coreFailure } from "../../../bridge/error-kinds.ts";
import { MAX_TRUSTED_DEVICES } from "../../../bridge/limits.ts";
import type { SecureStorage } from "../../../desktop/types.ts";
import { KEY_LENGTH } from "./sealed-text.ts";

const DEVICE_TOUCH_INTERVAL_MS = 7 * 24 * 60 * 60 * 1000;
const VERSION = 2;

/** A computer whose user may open the vault without a password. */
export interface DeviceRecord {
  id: string;
  name: string;
  /** The data key as that user's secure storage sealed it. */
  wrappedKey: string;
  addedAt: number;
  lastUsedAt: number;
}

export interface VaultMetadata {
  version: number;
  /** The data key under the recovery password, when there is one. */
  salt?: string;
  wrappedKey?: string;
  devices?: DeviceRecord[];
  /** The one device of earlier versions. */
  autoWrappedKey?: string;
}

export function getDeviceRecords(metadata: VaultMetadata | undefined): DeviceRecord[] {
  const stored = Array.isArray(metadata?.devices) ? metadata.devices.slice(0, MAX_TRUSTED_DEVICES) : [];
  const wrappedKey = metadata?.autoWrappedKey;
  if (!wrappedKey || stored.some((device) => device.wrappedKey === wrappedKey)) return stored;
  // The id has to be the same at every reading until the record is stored.
  const id = createHash("sha256").update(wrappedKey).digest("hex").slice(0, 32);
  const now = Date.now();
  const earlier = { id, name: "旧版授权设备", wrappedKey, addedAt: now, lastUsedAt: now };
  return [earlier, ...stored].slice(0, MAX_TRUSTED_DEVICES);
}

/** The metadata in today's form, with these devices. */
export function withDevices(metadata: VaultMetadata, devices: DeviceRecord[]): VaultMetadata {
  const { autoWrappedKey: _, ...rest } = metadata;
  return { ...rest, version: VERSION, devices: devices.slice(0, MAX_TRUSTED_DEVICES) };
}

export function createDeviceRecord(secureStorage: SecureStorage, dataKey: Buffer): DeviceRecord {
  if (!secureStorage.isAvailable) throw coreFailure("当前系统无法创建安全自动登录记录");
  const now = Date.now();
  return {
    id: randomUUID(),
    name: os.hostname() || "Windows 设备",
    wrappedKey: secureStorage.encrypt(dataKey.toString("base64")).toString("base64"),
    addedAt: now,
    lastUsedAt: now,
  };
}

/** The data key, when the record was made for this user of this computer. */
export function openDeviceRecord(secureStorage: SecureStorage, { wrappedKey }: DeviceRecord): Buffer | undefined {
  try {
    const key = Buffer.from(secureStorage.decrypt(Buffer.from(wrappedKey, "base64")), "base64");
    return key.length === KEY_LENGTH ? key : undefined;
  } catch {
    return undefined; // another computer's record
  }
}

export const byLastUse = (devices: DeviceRecord[]): DeviceRecord[] =>
  devices.toSorted((one, other) => other.lastUsedAt - one.lastUsedAt);

/** The metadata after a device has opened the vault; nothing when it need not be written again. */
export function touchDevice(metadata: VaultMetadata, used: DeviceRecord): VaultMetadata | undefined {
  const now = Date.now();
  const isRecent = now - used.lastUsedAt < DEVICE_TOUCH_INTERVAL_MS;
  if (isRecent && metadata.version === VERSION && !metadata.autoWrappedKey) return undefined;
  const devices = getDeviceRecords(metadata);
  return withDevices(
    metadata,
    devices.map((device) => (device.id === used.id ? { ...device, lastUsedAt: now } : device)),
  );
}
