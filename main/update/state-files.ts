import path from "node:path";
import type { UpdateFailureRecord, UpdateProgressRecord } from "../../bridge/records/services.ts";
import { readJsonObject } from "../utils/read-json.ts";
import { replaceFile } from "../utils/replace-file.ts";

/** The files in the data directory through which the core, the installer and the progress window communicate. */
export const stateFilesIn = (dataDir: string) => ({
  failurePath: path.join(dataDir, "update-failed.json"),
  inProgressPath: path.join(dataDir, "update-in-progress.json"),
  progressPath: path.join(dataDir, "update-progress.json"),
});

/** The installer's configuration, which is passed as a JSON file. */
export interface UpdateHelperConfig extends ReturnType<typeof stateFilesIn> {
  /** The installer waits for this process to end. */
  currentProcessId: number;
  installDir: string;
  extractDir: string;
  packagePath: string;
  backupRoot: string;
  dataDir: string;
  currentVersion: string;
  targetVersion: string;
  channel: "setup" | "portable";
  telemetryEnabled: boolean;
}

/** Prevents the application from starting while the installer renews the marker's heartbeat. */
export interface UpdateInProgressMarker {
  targetVersion?: string;
  currentProcessId?: number;
  /** Missing until the installer has written the marker itself. */
  installerPid?: number;
  startedAt: number;
  heartbeatAt: number;
}

export function writeInProgress(config: UpdateHelperConfig, startedAt: number, installerPid?: number): Promise<void> {
  const { targetVersion, currentProcessId } = config;
  const heartbeatAt = Date.now();
  const marker: UpdateInProgressMarker = { targetVersion, currentProcessId, installerPid, startedAt, heartbeatAt };
  return replaceFile(config.inProgressPath, JSON.stringify(marker));
}

export function readInProgress(file: string): UpdateInProgressMarker | null {
  const marker = readJsonObject(file);
  if (typeof marker?.startedAt !== "number") return null;
  const { startedAt, heartbeatAt } = marker;
  return { ...marker, startedAt, heartbeatAt: typeof heartbeatAt === "number" ? heartbeatAt : startedAt };
}

export function readProgress(file: string): UpdateProgressRecord | null {
  const record: Partial<UpdateProgressRecord> | null = readJsonObject(file);
  const isValid = typeof record?.phase === "string" && typeof record.percent === "number";
  return isValid ? (record as UpdateProgressRecord) : null;
}

export function readUpdateFailure(file: string): UpdateFailureRecord | null {
  const record: Partial<UpdateFailureRecord> | null = readJsonObject(file);
  const isValid = typeof record?.reason === "string" && typeof record.at === "number";
  return isValid ? (record as UpdateFailureRecord) : null;
}
