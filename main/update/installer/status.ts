import { rm } from "node:fs/promises";
import type { UpdateFailureRecord, UpdateProgressRecord } from "../../../bridge/records/services.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { replaceFile } from "../../utils/replace-file.ts";
import { SerialQueue } from "../../utils/serial-queue.ts";
import { type UpdateHelperConfig, writeInProgress } from "../state-files.ts";

const HEARTBEAT_INTERVAL_MS = 5000;

/**
 * Writes the files from which other processes read the installer's status. A failed write does not stop the
 * installation.
 */
export class InstallerStatus {
  readonly #config: UpdateHelperConfig;
  readonly #startedAt = Date.now();
  readonly #writes = new SerialQueue();
  #heartbeat: NodeJS.Timeout | undefined;

  constructor(config: UpdateHelperConfig) {
    this.#config = config;
  }

  /**
   * Prevents the application from starting, by renewing a marker file. If the installer dies, the marker expires and
   * the application can start again.
   */
  blockStarts(): Promise<void> {
    const renew = () => this.#inOrder(() => writeInProgress(this.#config, this.#startedAt, process.pid));
    clearInterval(this.#heartbeat);
    this.#heartbeat = setInterval(renew, HEARTBEAT_INTERVAL_MS);
    return renew();
  }

  allowStarts(): Promise<void> {
    clearInterval(this.#heartbeat);
    return this.#inOrder(() => rm(this.#config.inProgressPath, { force: true }));
  }

  report(record: UpdateProgressRecord): Promise<void> {
    const { progressPath, targetVersion } = this.#config;
    return this.#inOrder(() =>
      replaceFile(progressPath, JSON.stringify({ ...record, targetVersion, installerPid: process.pid })),
    );
  }

  async reportFailure(reason: string, rolledBack: boolean): Promise<void> {
    const { failurePath, targetVersion } = this.#config;
    const record: UpdateFailureRecord = { reason, at: Date.now(), rolledBack, targetVersion };
    await this.#inOrder(() => replaceFile(failurePath, JSON.stringify(record)));
    await this.report({ phase: "failed", percent: 100, reason });
  }

  /** Writes are queued, so that a heartbeat that is still being written cannot restore a marker that was removed. */
  #inOrder(write: () => Promise<void>): Promise<void> {
    return this.#writes.run(write).catch((error) => debugLog("installer", messageOf(error)));
  }
}
