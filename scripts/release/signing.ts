import { generateKeyPairSync, sign } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import {
  buildUpdateBuildSignaturePayload,
  buildUpdateSignaturePayload,
  type UpdateManifest,
} from "../../main/update/manifest.ts";
import { SECURITY_FILES } from "../../main/update/program-layout.ts";

/** Never replaces a pair: the installations that carry its public key could not be updated any more. */
export function writeKeyPair(folder: string): { privateKeyPath: string; publicKeyPath: string } {
  const { privateKey, publicKey } = generateKeyPairSync("ed25519");
  const privateKeyPath = path.join(folder, "update-private-key.pem");
  const publicKeyPath = path.join(folder, SECURITY_FILES.publicKey);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  writeFileSync(privateKeyPath, privateKey.export({ type: "pkcs8", format: "pem" }), { flag: "wx", mode: 0o600 });
  writeFileSync(publicKeyPath, publicKey.export({ type: "spki", format: "pem" }), { flag: "wx" });
  return { privateKeyPath, publicKeyPath };
}

export function signManifest(manifest: UpdateManifest, privateKey: string): UpdateManifest {
  const signatureOf = (payload: string) => sign(null, Buffer.from(payload), privateKey).toString("base64");
  const signed = { ...manifest, signature: signatureOf(buildUpdateSignaturePayload(manifest)) };
  if (!manifest.buildId) return signed;
  return { ...signed, buildSignature: signatureOf(buildUpdateBuildSignaturePayload(manifest)) };
}
