import type { LocalPingResult, MonitorUnavailableReason } from "../../bridge/records/monitoring.ts";
import type { SSHConnectionManager } from "../ssh/manager.ts";

/** What the monitors need of the rest of the core. */
export interface MonitorServices {
  ssh: Pick<
    SSHConnectionManager,
    | "isConnected"
    | "getConnectionConfig"
    | "isMonitorInterrupted"
    | `monitor${"Shell" | "Process"}${"Open" | "Close"}`
    | `onMonitor${"ShellData" | "ShellClose" | "ProcessData"}`
  >;
  isWindowMoving(): boolean;
  ping(host: string, timeoutMs: number): Promise<LocalPingResult>;
  /** Called each time that the problem is seen. */
  reportProblem(sessionId: string, reason: MonitorUnavailableReason): void;
}
