import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { SecureStorage } from "../../desktop/types.ts";

/** The secure storage of one user on one computer, without a key ring. */
export function fakeSecureStorage(): { isAvailable: boolean } & SecureStorage {
  const key = randomBytes(32);
  return {
    isAvailable: true,
    isBeingOpened: false,
    retry: async () => {},
    giveUpKeyRing: async () => {},
    encrypt(text) {
      const iv = randomBytes(12);
      const cipher = createCipheriv("aes-256-gcm", key, iv);
      const sealed = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]);
    },
    decrypt(bytes) {
      const [iv, tag, sealed] = [bytes.subarray(0, 12), bytes.subarray(12, 28), bytes.subarray(28)];
      const decipher = createDecipheriv("aes-256-gcm", key, iv).setAuthTag(tag);
      return Buffer.concat([decipher.update(sealed), decipher.final()]).toString("utf8");
    },
  };
}
