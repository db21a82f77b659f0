import { createPublicKey, type KeyObject, verify } from "node:crypto";
import { coreFailure } from "../../bridge/error-kinds.ts";

/** The service's description of the latest release. Until it has been verified, any field may contain anything. */
export type UpdateManifest = Partial<
  Record<
    "version" | "url" | "sha256" | "minVersion" | "forced" | "changelog" | "signature" | "buildId" | "buildSignature",
    unknown
  >
>;

export const VERSION_PATTERN = /^\d+\.\d+\.\d+$/;
export const SHA256_PATTERN = /^[0-9a-f]{64}$/i;
export const BUILD_ID_PATTERN = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const BASE64_PATTERN = /^[A-Za-z0-9+/]+={0,2}$/;

export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

/** Compares the first three numbers of two versions. Anything after the digits of a part is ignored. */
export function compareVersion(a: string, b: string): number {
  const numberAt = (version: string, index: number) => Number(version.split(".")[index]?.match(/^\d+/)?.[0] ?? 0);
  const differences = [0, 1, 2].map((index) => numberAt(a, index) - numberAt(b, index));
  return Math.sign(differences.find(Boolean) ?? 0);
}

/** Returns the normalized URL, which is the form that is signed. */
export function requireHttpsUrl(address: string | URL): string {
  const url = URL.parse(address);
  if (url?.protocol !== "https:") throw coreFailure("更新地址必须使用 HTTPS");
  return url.href;
}

export function buildUpdateSignaturePayload(manifest: UpdateManifest): string {
  const { version, url, sha256, minVersion, forced, changelog } = manifest;
  const lines = [version, url, textOf(sha256).toLowerCase(), minVersion, forced === true ? "1" : "0", changelog];
  return lines.map(textOf).join("\n");
}

export const buildUpdateBuildSignaturePayload = (manifest: UpdateManifest): string =>
  `${buildUpdateSignaturePayload(manifest)}\n${textOf(manifest.buildId)}`;

/** Fails unless the manifest has a valid signature. */
export function verifyUpdateMetadata(manifest: UpdateManifest, readPublicKey: () => string): void {
  if (!manifest.signature) throw coreFailure("更新信息缺少有效的 Ed25519 签名");
  const publicKey = createPublicKey(readPublicKey());
  if (!isSigned(buildUpdateSignaturePayload(manifest), manifest.signature, publicKey)) {
    throw coreFailure("更新信息签名验证失败");
  }
  if (!("buildId" in manifest || "buildSignature" in manifest)) return;
  const isBuildSigned =
    BUILD_ID_PATTERN.test(textOf(manifest.buildId)) &&
    isSigned(buildUpdateBuildSignaturePayload(manifest), manifest.buildSignature, publicKey);
  if (!isBuildSigned) throw coreFailure("更新构建标识签名验证失败");
}

function isSigned(payload: string, signature: unknown, publicKey: KeyObject): boolean {
  const base64 = textOf(signature);
  return BASE64_PATTERN.test(base64) && verify(null, Buffer.from(payload), publicKey, Buffer.from(base64, "base64"));
}
