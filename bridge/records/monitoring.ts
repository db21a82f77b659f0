export type MonitorUnavailableReason =
  | "connect-timeout"
  | "shell-open-failed"
  | "start-failed"
  | "process-silent"
  | "process-open-failed"
  | "shell-closed"
  | "no-valid-frames"
  | "remote-shell-unsupported";

/** Whether the problem concerns only the process list. */
export const isProcessChannelProblem = (reason?: MonitorUnavailableReason): boolean =>
  reason === "process-silent" || reason === "process-open-failed";

export interface NetworkInterfaceStats {
  name: string;
  rxBytes: number;
  txBytes: number;
  rxRate: number;
  txRate: number;
  rxRateFormatted: string;
  txRateFormatted: string;
  rxTotal: number;
  txTotal: number;
  rxTotalFormatted: string;
  txTotalFormatted: string;
  warm?: boolean;
}

export interface DiskPartition {
  device: string;
  mountPoint: string;
  filesystem: string;
  total: number;
  used: number;
  free: number;
  usagePercent: number;
}

export interface TopProcess {
  pid: string;
  /** Percent of one CPU, with one decimal; "-" in a collector's first list, which has nothing to compare with. */
  cpu: string;
  /** `memBytes` as a short text. */
  mem: string;
  memBytes: number;
  name: string;
  command: string;
  user: string;
  state: string;
  ppid: number;
  /** When it started, in clock ticks since the server's own start. Another process with the same pid has another one. */
  startTicks?: number;
  /** The virtual size in bytes, whatever the name says. */
  vszKb: number;
  exePath?: string;
}

export interface GpuDevice {
  index: number;
  uuid: string;
  name: string;
  utilPercent?: number;
  memUsedMB: number;
  memTotalMB: number;
  tempC?: number;
  powerW?: number;
  powerLimitW?: number;
}

/** The latest figures of a server. Frames, process lists and GPU readings each replace only their own fields. */
export interface MonitorData {
  /** `timestamp` is 0 until the first frame; `sampleWindowMs` is 0 when the frame could not measure the usage. */
  cpu: { usage: number; cores: number[]; timestamp: number; sampleWindowMs: number };
  memory: {
    total: number;
    used: number;
    free: number;
    buffers: number;
    cached: number;
    swapTotal: number;
    swapUsed: number;
    swapFree: number;
    usagePercent: number;
    timestamp: number;
  };
  network: {
    interfaces: NetworkInterfaceStats[];
    timestamp: number;
    defaultInterface?: string;
    ratesReady?: boolean;
  };
  disk: { partitions: DiskPartition[]; timestamp: number };
  load: { load1: number; load5: number; load15: number };
  /** -1 without a result. */
  ping: { latency: number; sampledAt?: number };
  /** Seconds. */
  uptime: number;
  /** Empty in an event that brings no new list. */
  topProcesses: TopProcess[];
  processTotal?: number;
  gpu?: { vendor: "nvidia"; devices: GpuDevice[]; sampledAt: number };
}

export interface LocalPingResult {
  /** Milliseconds, -1 when the ping failed. */
  latency: number;
  ttl: number;
  /** Names the system's program when that is not installed. */
  missingProgram?: string;
  /** Set when nothing was sent, for what the program says in its own words. Those may be missing. */
  failure?: string;
}

export interface GeoBasicResult {
  country: string;
  city: string;
  org: string;
  as: string;
}

export interface TraceHop {
  hop: number;
  host: string;
  ip: string;
  latencies: number[];
  geo?: GeoBasicResult;
}

export interface GeoLookupResult {
  country: string;
  countryCode: string;
  regionName: string;
  city: string;
  zip: string;
  lat: number;
  lon: number;
  timezone: string;
  isp: string;
  org: string;
  as: string;
  asname: string;
  reverse: string;
  mobile: boolean;
  proxy: boolean;
  hosting: boolean;
  query: string;
  is_datacenter: boolean;
  is_vpn: boolean;
  is_tor: boolean;
  company_name: string;
  company_type: string;
  company_domain: string;
  asn_type: string;
  asn_domain: string;
  asn_country: string;
  is_native: boolean | null;
  is_broadcast: boolean | null;
  is_double_isp: boolean;
  is_residential: boolean;
}
