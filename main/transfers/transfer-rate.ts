import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerHandle } from "../ipc/frame.ts";
import { sshManager } from "../ssh/manager.ts";
import { settingsStore } from "../store/stores.ts";
import { debugLog, messageOf } from "../utils/logs.ts";

/** Handles the speed limit that all transfers share. Any window may change it, and it is kept after a restart. */
export function registerTransferRateHandler(): void {
  const report = (error: unknown) => debugLog("rate", messageOf(error));
  settingsStore.get().then(({ sftp }) => sshManager.setTransferRateLimit(sftp.transferRateLimit), report);

  registerHandle(IPC_CHANNELS.SFTP_SET_RATE_LIMIT, async (_event, bytesPerSecond) => {
    sshManager.setTransferRateLimit(bytesPerSecond);
    // A limit that cannot be saved applies until the application quits.
    await settingsStore.change(({ sftp }) => Object.assign(sftp, { transferRateLimit: bytesPerSecond })).catch(report);
  });
}
