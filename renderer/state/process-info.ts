/** A process of a server, as the process manager lists it and the detail dialog shows it. */
export interface ProcessInfo {
  pid: number;
  ppid: number;
  /** As in the monitor's list; missing where that is not known. */
  startTicks?: number;
  user: string;
  /** Percent of one logical CPU; NaN while it is not known. */
  cpu: number;
  /** Resident memory in percent of the server's. */
  memory: number;
  /** KiB. */
  rss: number;
  /** KiB. */
  vsz: number;
  /** The kernel's letter for the state. */
  status: string;
  name: string;
  command: string;
  exePath?: string;
  startTime?: string;
}
