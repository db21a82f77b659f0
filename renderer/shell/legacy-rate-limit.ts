import { MAX_TRANSFER_RATE_LIMIT } from "../../bridge/limits.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";

/** Older versions kept the speed limit of transfers here, in MB/s. */
const STORAGE_KEY = "zv.transferRateMBps";

/** Moves a speed limit of an older version into the settings, unless they have one; returns the settings in force. */
export async function takeLegacyRateLimit(settings: AppSettings): Promise<AppSettings> {
  const megabytes = Number(localStorage.getItem(STORAGE_KEY));
  if (!(megabytes > 0 && megabytes < Number.POSITIVE_INFINITY)) return settings;
  let moved = settings;
  if (!settings.sftp.transferRateLimit) {
    // A backup can bring any number, and one that the core refuses would fail every start.
    const transferRateLimit = Math.min(Math.round(megabytes * 1024 * 1024), MAX_TRANSFER_RATE_LIMIT);
    await window.zyravik.sftp.setRateLimit(transferRateLimit);
    moved = { ...settings, sftp: { ...settings.sftp, transferRateLimit } };
  }
  localStorage.removeItem(STORAGE_KEY);
  return moved;
}
