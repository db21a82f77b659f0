import { decimalOf, integerOf } from "../remote-script.ts";
import { hasMoreSockets, type SnapshotSections, SOCKET_LIMIT } from "./snapshot-command.ts";

const RATE_WINDOW_SECONDS = 30;

/**
 * A socket's state, its two queues and its two ends. The names of the owners that follow are printed unescaped, also a
 * line feed in them. But they have at most 15 characters, too few for all this, and `ss` ends each with a quotation
 * mark.
 */
const SOCKET = /^([A-Z][A-Z0-9-]+)\s+\d+\s+\d+\s+([^\s"]+:[^\s":]+)\s+([^\s"]+:[^\s":]+)(?!\S)/;
/**
 * The first owner. Its name can imitate what follows it, but not reach into the next: the longest that fits is true.
 */
const FIRST_OWNER = /^users:\(\("(.{0,15})",pid=(\d+),fd=\d+\)/s;
const OWNER_NAME = /^users:\(\("([^"]*)"/;

export interface NetworkSocketRow {
  protocol: "tcp" | "udp";
  localAddress: string;
  localPort: number;
  remoteAddress: string;
  remotePort: number;
  state: string;
  pid?: number;
  processName?: string;
  /** Bytes per second. */
  rxRate: number;
  txRate: number;
}

interface SocketCounterSample {
  bytesReceived: number;
  bytesAcked: number;
  /** Seconds on the server's clock. */
  ts: number;
}

export type CounterTable = Map<string, SocketCounterSample>;

/** The sockets of a snapshot, with their rates since the samples in `counters`, which it renews. */
export function parseSockets(snapshot: SnapshotSections, counters: CounterTable, limit = SOCKET_LIMIT) {
  const { tcp, udp } = snapshot;
  const uptime = decimalOf(tcp.find((line) => line.startsWith("UPTIME "))?.slice("UPTIME ".length));
  const now = uptime > 0 ? uptime : Date.now() / 1000;
  for (const [key, { ts }] of counters) if (now - ts >= RATE_WINDOW_SECONDS) counters.delete(key);

  const [tcpEntries, udpEntries] = [entriesOf(tcp), entriesOf(udp)];
  const isTruncated = hasMoreSockets(snapshot) || Math.max(tcpEntries.length, udpEntries.length) > limit;
  const tcpRows = tcpEntries.slice(0, limit).map((entry) => {
    const row = parseEntry(entry, "tcp");
    return { ...row, ...measureRates(row, entry, counters, now) };
  });
  const udpRows = udpEntries.slice(0, limit).map((entry) => parseEntry(entry, "udp"));
  return { rows: [...tcpRows, ...udpRows], isTruncated };
}

/** The text of each socket, with the lines below it that belong to it. */
function entriesOf(lines: readonly string[]): string[] {
  const starts = lines.flatMap((line, index) => (SOCKET.test(line) ? index : []));
  return starts.map((start, place) => lines.slice(start, starts[place + 1]).join("\n"));
}

function parseEntry(entry: string, protocol: "tcp" | "udp"): NetworkSocketRow {
  const [ends = "", state = "", localEnd = "", remoteEnd = ""] = SOCKET.exec(entry) ?? [];
  const [local, remote] = [parseAddr(localEnd), parseAddr(remoteEnd)];
  const owners = entry.slice(ends.length).trimStart();
  const [, processName, pid] = FIRST_OWNER.exec(owners) ?? OWNER_NAME.exec(owners) ?? [];
  return {
    protocol,
    state: protocol === "udp" ? "UDP" : state,
    localAddress: local.address,
    localPort: local.port,
    remoteAddress: remote.address,
    remotePort: remote.port,
    pid: integerOf(pid) || undefined,
    processName: processName || undefined,
    rxRate: 0,
    txRate: 0,
  };
}

/** An interface may stand between an IPv6 address and its port: "[fe80::1]%eth0:546". */
export function parseAddr(endpoint: string): { address: string; port: number } {
  const [, address = endpoint, port] = /^\[([^\]]*)\][^:]*:?(.*)$/.exec(endpoint) ?? /^(.*):(.*)$/.exec(endpoint) ?? [];
  return { address, port: integerOf(port) };
}

function measureRates(row: NetworkSocketRow, info: string, counters: CounterTable, now: number) {
  const counter = (name: string) => [...info.matchAll(new RegExp(`${name}:(\\d+)`, "g"))].at(-1)?.[1];
  const [received, acked] = [counter("bytes_received"), counter("bytes_acked")];
  if (!received && !acked) return undefined;

  // `ss` leaves out a counter that is 0.
  const sample = { bytesReceived: integerOf(received), bytesAcked: integerOf(acked), ts: now };
  const key = `tcp-${row.localAddress}:${row.localPort}-${row.remoteAddress}:${row.remotePort}`;
  const previous = counters.get(key);
  counters.set(key, sample);
  if (!previous || previous.ts >= now) return undefined;
  const seconds = now - previous.ts;
  return {
    rxRate: Math.max(0, (sample.bytesReceived - previous.bytesReceived) / seconds),
    txRate: Math.max(0, (sample.bytesAcked - previous.bytesAcked) / seconds),
  };
}
