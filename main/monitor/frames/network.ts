import type { MonitorData, NetworkInterfaceStats } from "../../../bridge/records/monitoring.ts";
import { debugLog } from "../../utils/logs.ts";
import { fieldsOf, numberOrZero } from "../fields.ts";
import { formatBytes, formatSpeed } from "../formats.ts";
import { cutAtMarker } from "../markers.ts";
import { parseDefaultRouteInterface } from "./default-route.ts";
import type { MonitorFrameMeta } from "./frame-format.ts";

/** Converts a link's speed to its highest plausible rate. More than 25% above the link's speed is a counter error. */
const CEILING_BYTES_PER_MBPS = 125_000 * 1.25;
const SPIKE_FACTOR = 8;
const RATE_HISTORY_LENGTH = 3;
/** Includes two header lines. A hostile server could otherwise list more interfaces than a window can display. */
const MAX_LINES = 1000;

interface Counters {
  name: string;
  rxBytes: number;
  txBytes: number;
}

type Rates = Pick<NetworkInterfaceStats, "rxRate" | "txRate" | "warm">;

/** An interface's counters at the last frame that gave rates, and its most recent unfiltered rates. */
type RateBase = Counters & { rxHistory: number[]; txHistory: number[] };

/** Computes transfer rates from the byte counters of successive frames, using only the server's clock. */
export class NetworkMeter {
  #base: { uptimeMs: number; interfaces: Map<string, RateBase> } | undefined;
  #speedsMbps = new Map<string, number>();

  parseNetwork(text: string, speedText: string, meta: MonitorFrameMeta): MonitorData["network"] {
    const [devices, routes] = cutAtMarker(text, "---ROUTE4---");
    const speeds = parseInterfaceSpeeds(speedText);
    if (speeds.size > 0) this.#speedsMbps = speeds;

    const intervalMs = this.#intervalMs(meta);
    const ratesReady = intervalMs > 0;
    const nextBase = new Map<string, RateBase>();
    const interfaces = parseNetDevCounters(devices).map((counters) => {
      const base = this.#base?.interfaces.get(counters.name);
      const raw = ratesReady && base ? this.#rawRates(counters, base, intervalMs) : undefined;
      const { rxHistory = [], txHistory = [] } = base ?? {};
      nextBase.set(counters.name, {
        ...counters,
        rxHistory: raw ? [...rxHistory, raw.rxRate].slice(-RATE_HISTORY_LENGTH) : rxHistory,
        txHistory: raw ? [...txHistory, raw.txRate].slice(-RATE_HISTORY_LENGTH) : txHistory,
      });
      const rates = raw && {
        rxRate: rejectIsolatedNetworkSpike(raw.rxRate, rxHistory, meta.warm),
        txRate: rejectIsolatedNetworkSpike(raw.txRate, txHistory, meta.warm),
        warm: meta.warm,
      };
      return describeInterface(counters, rates);
    });
    // An invalid frame does not replace the base, so the next valid frame is compared with the last valid one.
    if (ratesReady || !this.#base) this.#base = { uptimeMs: meta.uptimeMs, interfaces: nextBase };

    const defaultInterface = parseDefaultRouteInterface(...cutAtMarker(routes, "---ROUTE6---"));
    return { interfaces, timestamp: Date.now(), defaultInterface, ratesReady };
  }

  /** The time since the base frame, or 0 if this frame gives no rates. */
  #intervalMs({ valid, uptimeMs }: MonitorFrameMeta): number {
    return valid && this.#base ? Math.max(0, uptimeMs - this.#base.uptimeMs) : 0;
  }

  #rawRates({ name, rxBytes, txBytes }: Counters, base: Counters, intervalMs: number): Rates | undefined {
    const rxRate = (rxBytes - base.rxBytes) / (intervalMs / 1000);
    const txRate = (txBytes - base.txBytes) / (intervalMs / 1000);
    if (rxRate < 0 || txRate < 0) return undefined; // The counters were reset, or wrapped.
    const speedMbps = this.#speedsMbps.get(name);
    if (speedMbps && Math.max(rxRate, txRate) > speedMbps * CEILING_BYTES_PER_MBPS) {
      const rates = `${Math.round(rxRate)}/${Math.round(txRate)}`;
      debugLog("monitor", `drop ${name} sample: ${rates} Bps over link ${speedMbps}Mbps`);
      return undefined;
    }
    return { rxRate, txRate };
  }
}

function describeInterface(counters: Counters, rates: Rates | undefined): NetworkInterfaceStats {
  return {
    ...counters,
    ...(rates ?? { rxRate: 0, txRate: 0 }),
    rxRateFormatted: rates ? formatSpeed(rates.rxRate) : "0",
    txRateFormatted: rates ? formatSpeed(rates.txRate) : "0",
    rxTotal: counters.rxBytes,
    txTotal: counters.txBytes,
    rxTotalFormatted: formatBytes(counters.rxBytes),
    txTotalFormatted: formatBytes(counters.txBytes),
  };
}

/** In the first valid frames, a single value far above the previous ones is taken for an error and counts as 0. */
function rejectIsolatedNetworkSpike(value: number, previous: number[], isWarm: boolean): number {
  if (!isWarm || previous.length < 2) return value;
  const baseline = previous.toSorted((one, other) => one - other)[Math.floor(previous.length / 2)] ?? 0;
  const limit = baseline * SPIKE_FACTOR;
  return value > limit && (previous.at(-1) ?? 0) <= limit ? 0 : value;
}

/** Parses pairs of interface name and speed in Mbps. Virtual interfaces, which report 0 or -1, are left out. */
function parseInterfaceSpeeds(text: string): Map<string, number> {
  const speeds = new Map<string, number>();
  const fields = fieldsOf(text);
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const mbps = numberOrZero(fields[index + 1]);
    if (mbps > 0) speeds.set(fields[index] as string, mbps);
  }
  return speeds;
}

function parseNetDevCounters(text: string): Counters[] {
  const [, , ...lines] = text.split("\n", MAX_LINES);
  return lines.flatMap((line) => {
    // Old kernels print no space between the colon and a large number.
    const [, name, counters = ""] = /^\s*([^\s:]+):(.*)$/.exec(line) ?? [];
    const figures = fieldsOf(counters);
    const [rxBytes, txBytes] = [Number(figures[0]), Number(figures[8])];
    return name && Number.isFinite(rxBytes) && Number.isFinite(txBytes) ? { name, rxBytes, txBytes } : [];
  });
}
