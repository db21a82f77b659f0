/*
 * Turns socket rows into the figures on display: counts by state, summed rates, a ranking of
 * processes, a filtered list and the text of a rate. The functions keep no state and leave the
 * given rows as they are.
 */
import type { NetworkSocketRow } from "./sockets.ts";

const TOP_LIST_LENGTH = 20;
const KIB = 1024;

type Rates = Pick<NetworkSocketRow, "rxRate" | "txRate">;

export interface NetworkProcessRow extends Rates {
  name: string;
  count: number;
}

export type NetworkConnStats = Record<
  "estab" | "listen" | "timeWait" | "closeWait" | "other" | "udp" | "total",
  number
>;

const COUNTED_STATES = new Map<string, keyof NetworkConnStats>([
  ["ESTAB", "estab"],
  ["ESTABLISHED", "estab"],
  ["LISTEN", "listen"],
  ["TIME-WAIT", "timeWait"],
  ["CLOSE-WAIT", "closeWait"],
]);

export function countStates(rows: readonly NetworkSocketRow[]): NetworkConnStats {
  const stats = { estab: 0, listen: 0, timeWait: 0, closeWait: 0, other: 0, udp: 0, total: rows.length };
  for (const { protocol, state } of rows) {
    // A UDP row counts as udp whatever its state, and a TCP state without an entry, such as
    // SYN-SENT, as other. Each row thus lands in one counter, and the six add up to total.
    stats[protocol === "udp" ? "udp" : (COUNTED_STATES.get(state.toUpperCase()) ?? "other")] += 1;
  }
  return stats;
}

export const sumRates = (rows: readonly Rates[]): Rates => ({
  rxRate: rows.reduce((sum, { rxRate }) => sum + rxRate, 0),
  txRate: rows.reduce((sum, { txRate }) => sum + txRate, 0),
});

export const trafficOf = ({ rxRate, txRate }: Rates): number => rxRate + txRate;

/** Processes of one name count as one. */
export function rankProcesses(rows: readonly NetworkSocketRow[]): NetworkProcessRow[] {
  // Sockets without a process name drop out here. Where traffic is equal, as when all is idle, the
  // number of sockets decides.
  return [...Map.groupBy(rows, (row) => row.processName)]
    .flatMap(([name, sockets]) => (name ? { name, count: sockets.length, ...sumRates(sockets) } : []))
    .sort((one, other) => trafficOf(other) - trafficOf(one) || other.count - one.count)
    .slice(0, TOP_LIST_LENGTH);
}

export function filterSockets(rows: readonly NetworkSocketRow[], filter: string): readonly NetworkSocketRow[] {
  // The same array comes back, so a memo that depends on it stays valid.
  if (!filter) return rows;
  const wanted = filter.toLowerCase();
  return rows.filter((row) =>
    [row.localAddress, row.remoteAddress, row.processName, row.state, row.pid, row.localPort, row.remotePort].some(
      (value = "") => String(value).toLowerCase().includes(wanted),
    ),
  );
}

export function fmtRate(bytesPerSecond: number): string {
  if (bytesPerSecond <= 0) return "0";
  if (bytesPerSecond < KIB) return `${bytesPerSecond.toFixed(0)} B/s`;
  // 1536 bytes per second become "1.5 K/s".
  if (bytesPerSecond < KIB ** 2) return `${(bytesPerSecond / KIB).toFixed(1)} K/s`;
  if (bytesPerSecond < KIB ** 3) return `${(bytesPerSecond / KIB ** 2).toFixed(1)} M/s`;
  return `${(bytesPerSecond / KIB ** 3).toFixed(1)} G/s`;
}
