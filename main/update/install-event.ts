import path from "node:path";
import { installation } from "../../desktop/installation.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readJsonObject } from "../utils/read-json.ts";
import { replaceFile } from "../utils/replace-file.ts";
import { postJson, serviceEndpoint } from "./service.ts";

const STATE_FILE = "telemetry.json";
const POST_TIMEOUT_MS = 8000;

/** Development and test builds are not counted. */
export const isTelemetryAllowed = (): boolean =>
  installation.isInstalled &&
  !process.env.ZYRAVIK_DEV_STORE_DIR &&
  !process.argv.some((argument) => argument.startsWith("--user-data-dir"));

export const detectChannel = (): "setup" | "portable" =>
  installation.isInstalled && installation.executablePath.toLowerCase().includes("program files")
    ? "setup"
    : "portable";

/**
 * Reports an installation to the service: once per version if it was set up by the installer, and at every start if it
 * is a portable copy. Never fails.
 */
export async function reportInstallEvent(): Promise<void> {
  const endpoint = isTelemetryAllowed() && serviceEndpoint("install-event");
  if (!endpoint) return;
  const { version } = installation;
  const channel = detectChannel();
  const stateFile = path.join(getStoreDir(), STATE_FILE);
  const lastVersion = readJsonObject(stateFile)?.version;
  if (channel === "setup" && lastVersion === version) return;

  const state = { version, channel, reportedAt: new Date().toISOString() };
  const type = channel === "portable" ? "portable" : lastVersion ? "upgrade" : "install";
  const event = { event_type: type, channel, version, old_version: type === "upgrade" ? lastVersion : undefined };
  const log = (error: unknown) => debugLog("install-event", messageOf(error));
  await postJson(endpoint, event, POST_TIMEOUT_MS).catch(log);
  await replaceFile(stateFile, JSON.stringify(state, undefined, 2)).catch(log);
}
