import { z } from "zod";
import { MIN_VAULT_PASSWORD_LENGTH } from "../limits.ts";
import { text } from "./rules.ts";

export const vaultPasswordSchema = text(1024, MIN_VAULT_PASSWORD_LENGTH);

export const credentialBundleSchema = z.object({
  kdf: z.object({ salt: text(256), N: z.number(), r: z.number(), p: z.number() }),
  wrappedDataKey: text(65_536),
});

/** The vault's data key under a recovery password, as a backup carries it. */
export type CredentialBundle = z.infer<typeof credentialBundleSchema>;

export interface VaultStatus {
  configured: boolean;
  unlocked: boolean;
  /** The system's key ring: "asking" while it waits for the user to type its password, "locked" also without one. */
  keyRing: "open" | "asking" | "locked";
  autoUnlockAvailable: boolean;
  portableRecoveryAvailable: boolean;
  deviceCount: number;
  currentDeviceId?: string;
}

export interface TrustedDeviceInfo {
  id: string;
  name: string;
  addedAt: number;
  lastUsedAt: number;
  current: boolean;
}

export interface SecretTranslationResult {
  adopted: boolean;
  secrets: (string | null)[];
  skippedSlots: number[];
}
