import { coreFailure, errorOfKind, kindOf } from "../../../bridge/error-kinds.ts";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import type { RcloneProgress } from "../../../bridge/records/transfers.ts";
import { sessionUnavailableError } from "../../ssh/lost-session.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { RcloneConfigFiles, removeAllConfigFiles } from "./config-files.ts";
import { INITIAL_PROGRESS } from "./log-lines.ts";
import { discover } from "./program.ts";
import { buildArgs, type RcloneTransferOptions, runRclone } from "./rclone-copy.ts";

interface RcloneTransfer {
  sessionId: string;
  progress: RcloneProgress;
  stop: AbortController;
}

/** Manages the transfers that the program rclone carries out over its own connections. */
class RcloneManager {
  readonly #activeTransfers = new Map<string, RcloneTransfer>();
  /** All running rclone processes, including those of stopped transfers that have not ended yet. */
  readonly #runs = new Set<Promise<void>>();

  get activeCount(): number {
    return this.#activeTransfers.size;
  }

  getProgress(transferId: string): RcloneProgress | undefined {
    return this.#activeTransfers.get(transferId)?.progress;
  }

  /** Reports the end of the transfer exactly once, with the status "finished" or "error". A cancel is not reported. */
  startTransfer(
    transferId: string,
    { sessionId, connection }: { sessionId: string; connection: ConnectionConfig },
    options: RcloneTransferOptions,
    onProgress: (progress: RcloneProgress) => void,
  ): void {
    if (this.#activeTransfers.has(transferId)) throw coreFailure("传输 ID 已在使用");
    const stop = new AbortController();
    const transfer = { sessionId, progress: INITIAL_PROGRESS, stop };
    const files = new RcloneConfigFiles(connection);
    this.#activeTransfers.set(transferId, transfer);

    const isActive = () => this.#activeTransfers.get(transferId) === transfer;
    const report = (changes: Partial<RcloneProgress>) => {
      transfer.progress = { ...transfer.progress, ...changes };
      if (isActive()) onProgress(transfer.progress);
    };
    const end = (error?: unknown) => {
      if (!isActive()) return;
      const outcome = error
        ? ({ status: "error", error: messageOf(error) } as const)
        : ({ status: "finished" } as const);
      if (kindOf(error) !== "cancelled") report({ ...outcome, speed: 0, checking: false });
      this.#activeTransfers.delete(transferId);
      files.removeLater();
    };
    stop.signal.addEventListener("abort", () => end(stop.signal.reason));

    const copy = async () => {
      const program = discover();
      if (!program) throw new Error("rclone binary not found");
      await files.writeConfig(program, stop.signal);
      debugLog("rclone", `Starting transfer ${transferId}: ${options.direction} ${options.remotePath}`);
      await runRclone(program, buildArgs(files, options), stop, report);
    };
    const run: Promise<void> = copy()
      .then(() => end(), end)
      .finally(() => this.#runs.delete(run));
    this.#runs.add(run);
  }

  cancelTransfer(transferId: string): void {
    this.#activeTransfers.get(transferId)?.stop.abort(errorOfKind("cancelled", "Transfer cancelled"));
  }

  /** Stops the session's transfers. They are reported as failed, because the user has not cancelled them. */
  closeSession(sessionId: string): void {
    for (const transfer of this.#activeTransfers.values()) {
      if (transfer.sessionId === sessionId) transfer.stop.abort(sessionUnavailableError("连接已断开"));
    }
  }

  cancelAll(): void {
    for (const transferId of this.#activeTransfers.keys()) this.cancelTransfer(transferId);
  }

  /** Completes when all processes have ended and all credentials have been removed. */
  async destroy(): Promise<void> {
    this.cancelAll();
    await Promise.all(this.#runs);
    removeAllConfigFiles();
  }
}

export const rcloneManager = new RcloneManager();
