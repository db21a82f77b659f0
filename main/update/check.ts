import { readFileSync } from "node:fs";
import path from "node:path";
import { coreFailure, kindOf, textForUser } from "../../bridge/error-kinds.ts";
import type { UpdateCheckResult } from "../../bridge/records/services.ts";
import { installation } from "../../desktop/installation.ts";
import { probeWritableDir } from "../utils/data-directory.ts";
import { fetchText } from "../utils/http.ts";
import { readJsonObject } from "../utils/read-json.ts";
import {
  BUILD_ID_PATTERN,
  compareVersion,
  requireHttpsUrl,
  SHA256_PATTERN,
  textOf,
  type UpdateManifest,
  VERSION_PATTERN,
  verifyUpdateMetadata,
} from "./manifest.ts";
import { officialWebsite, securityFilePath } from "./service.ts";

const MAX_UPDATE_METADATA_BYTES = 1024 * 1024;
const METADATA_IDLE_TIMEOUT_MS = 10_000;
const NETWORK_ERROR_CODES = new Set<unknown>([
  "ENOTFOUND",
  "EAI_AGAIN",
  "ECONNREFUSED",
  "ECONNRESET",
  "ETIMEDOUT",
  "EPIPE",
  "ENETUNREACH",
  "EHOSTUNREACH",
]);

type UpdateErrorKind = NonNullable<UpdateCheckResult["errorKind"]>;

class CheckError extends Error {
  readonly errorKind: UpdateErrorKind;

  constructor(errorKind: UpdateErrorKind, message: string, options?: ErrorOptions) {
    super(message, options);
    this.errorKind = errorKind;
  }
}

/**
 * Asks the update service for the latest release. Only a result with a digest has been verified and may be downloaded.
 */
export async function checkForUpdate(metadataUrl: string): Promise<UpdateCheckResult> {
  try {
    return evaluateManifest(await fetchManifest(metadataUrl));
  } catch (error) {
    return failure(classifyUpdateError(error), error);
  }
}

function failure(errorKind: UpdateErrorKind, error: unknown): UpdateCheckResult {
  return { hasUpdate: false, version: "", changelog: "", url: "", error: textForUser(error), errorKind };
}

function classifyUpdateError(error: unknown): UpdateErrorKind {
  if (error instanceof CheckError) return error.errorKind;
  return NETWORK_ERROR_CODES.has((error as NodeJS.ErrnoException).code) ? "network" : "unknown";
}

async function fetchManifest(address: string): Promise<UpdateManifest> {
  const limits = { maxBytes: MAX_UPDATE_METADATA_BYTES, idleTimeoutMs: METADATA_IDLE_TIMEOUT_MS };
  const { status, body } = await fetchText(address, limits).catch((cause) => {
    if (kindOf(cause) === "too-large") throw coreFailure("更新信息响应过大", { cause });
    if (kindOf(cause) === "timeout" && !cause.code) throw coreFailure("超时", { cause });
    throw cause;
  });
  if (status !== 200) throw new CheckError("network", `HTTP ${status}`);
  try {
    return Object(JSON.parse(body));
  } catch (cause) {
    throw coreFailure("JSON 解析失败", { cause });
  }
}

function evaluateManifest(manifest: UpdateManifest): UpdateCheckResult {
  const [version, changelog] = [textOf(manifest.version), textOf(manifest.changelog)];
  if (!version) return failure("manifest", coreFailure("服务器返回的版本号为空"));
  const order = compareVersion(version, installation.version);
  const hasUpdate = order > 0 || (order === 0 && isChangedBuild(manifest));
  const release = { hasUpdate, version, changelog, minVersion: manifest.minVersion, forced: manifest.forced === true };
  const website = officialWebsite();
  const manualInstall = { ...release, url: website, manualInstallRequired: true, manualInstallUrl: website };
  if (requiresManualInstall(manifest)) return manualInstall;
  if (!hasUpdate) return { ...release, url: "", manualInstallRequired: false };

  const sha256 = textOf(manifest.sha256).toLowerCase();
  if (!manifest.url || !SHA256_PATTERN.test(sha256)) {
    return { ...failure("manifest", coreFailure("更新信息缺少有效的下载地址或 SHA256")), version, changelog };
  }
  const url = requireHttpsUrl(textOf(manifest.url));
  try {
    verifyUpdateMetadata({ ...manifest, url }, readPublicKey);
  } catch (cause) {
    throw new CheckError("signature", textForUser(cause), { cause });
  }
  if (installation.isInstalled && !probeWritableDir(path.dirname(installation.executablePath))) return manualInstall;
  return { ...release, url, sha256, manualInstallRequired: false };
}

function requiresManualInstall(manifest: UpdateManifest): boolean {
  if (installation.version === "6.1.2" && manifest.version === "6.1.3") return true;
  const minVersion = textOf(manifest.minVersion);
  return VERSION_PATTERN.test(minVersion) && compareVersion(installation.version, minVersion) < 0;
}

/** Detects a new build of the installed version, since a release can be built again under the same version number. */
function isChangedBuild(manifest: UpdateManifest): boolean {
  const buildId = textOf(manifest.buildId).toLowerCase();
  if (!BUILD_ID_PATTERN.test(buildId)) return false;
  const installed = readJsonObject(securityFilePath("build"));
  return installed?.version !== installation.version || textOf(installed.buildId).toLowerCase() !== buildId;
}

function readPublicKey(): string {
  try {
    return readFileSync(securityFilePath("publicKey"), "utf8");
  } catch (cause) {
    throw coreFailure("安全更新未配置：缺少发布公钥", { cause });
  }
}
