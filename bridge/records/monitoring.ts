export type MonitorUnavailableReason =
  | "connect-timeout"
  | "shell-open-failed"
  | "start-failed"
  | "process-silent"
  | "shell-closed"
  | "no-valid-frames"
  | "remote-shell-unsupported";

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

/** One sample of a server. Processes and GPUs get their own shapes with the collector. */
export interface MonitorData {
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
  topProcesses: unknown[];
  processTotal?: number;
  gpu?: { vendor: "nvidia"; devices: unknown[]; sampledAt: number };
}

export interface LocalPingResult {
  /** Milliseconds, -1 when the ping failed. */
  latency: number;
  ttl: number;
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
