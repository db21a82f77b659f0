import type { LocalPingResult, MonitorUnavailableReason } from "../../bridge/records/monitoring.ts";
import type { SSHConnectionManager } from "../ssh/manager.ts";

/** The functions of the rest of the core that monitoring uses. */
export interface MonitorServices {
  ssh: Pick<
    SSHConnectionManager,
    | "isConnected"
    | "exec"
    | "getConnectionConfig"
    | "isMonitorInterrupted"
    | `monitor${"Shell" | "Process"}${"Open" | "Close"}`
    | `onMonitor${"ShellData" | "ShellClose" | "ProcessData"}`
  >;
  isWindowMoving(): boolean;
  ping(host: string, timeoutMs: number): Promise<LocalPingResult>;
  /** Called every time the problem occurs, not only the first time. */
  reportProblem(sessionId: string, reason: MonitorUnavailableReason): void;
}
