import { z } from "zod";
import { identifier, storedKeyText, storedSecret, text } from "./rules.ts";

export const sshKeyTypeSchema = z.enum(["rsa", "ed25519", "ecdsa"]);

export const sshKeyRecordSchema = z.strictObject({
  id: identifier,
  name: text(256, 1),
  type: sshKeyTypeSchema,
  bits: z.int().min(256).max(16_384),
  privateKey: storedKeyText,
  publicKey: text(1_048_576),
  passphrase: storedSecret.optional(),
  fingerprint: text(512).optional(),
  createdAt: z.number(),
  updatedAt: z.number(),
});

export type SshKeyType = z.infer<typeof sshKeyTypeSchema>;
export type SshKeyRecord = z.infer<typeof sshKeyRecordSchema>;
