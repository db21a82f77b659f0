import { setTimeLimit } from "../../../../bridge/time-limit.ts";

/** The option sets of `ss`, strongest first. Without `a` it leaves out the listening sockets and the state of UDP. */
export const TCP_TIERS = ["-tipna", "-tina", "-tna"];
export const UDP_TIERS = ["-unap", "-una"];
const TIER_MARK_TCP = "---ZV_TCP_TIER---";
const TIER_MARK_UDP = "---ZV_UDP_TIER---";
const UDP_SECTION_MARK = "---ZV_NET_UDP---";
/** Printed after the last socket when the server has more than were asked for. */
const MORE_MARK = "---ZV_NET_MORE---";
/** The limit for each protocol. As many sockets make some 500 KB. */
export const SOCKET_LIMIT = 5000;

export function buildNetworkSnapshotCommand(socketLimit: number, tcpStart = 0, udpStart = 0): string {
  return [
    `awk '{print "UPTIME "$1}' /proc/uptime 2>/dev/null`,
    setTimeLimit("limit", 5),
    tierChain(TCP_TIERS, tcpStart, TIER_MARK_TCP, socketLimit),
    `echo '${UDP_SECTION_MARK}'`,
    tierChain(UDP_TIERS, udpStart, TIER_MARK_UDP, socketLimit),
  ].join("; ");
}

function tierChain(tiers: readonly string[], start: number, marker: string, socketLimit: number): string {
  const tried = tiers.slice(Math.max(0, Math.min(start, tiers.length - 1))).join(" ");
  const print = `echo "${marker}$tier"; printf '%s\\n' "$out" | LC_ALL=C awk '${firstSockets(socketLimit)}'`;
  return `for tier in ${tried}; do if out=$($limit ss $tier 2>/dev/null); then ${print}; break; fi; done`;
}

/**
 * Leaves out what nobody reads, which is most: `ss` pads every line to the longest, with hundreds of blanks where a
 * socket has many owners, and prints details of which two are of use. Part of an owner's name may look like such a
 * line, but its end has a quotation mark. Only the first owner is shown, and none takes more than 64 characters.
 */
const firstSockets = (limit: number): string => `
/^[ \t]/ && !/"/ {
  counters = ""
  for (i = 1; i <= NF; i++) if ($i ~ /^bytes_(acked|received):/) counters = counters " " $i
  if (counters != "") print counters
  next
}
NF {
  if ($2 ~ /^[0-9]+$/ && $3 ~ /^[0-9]+$/ && ++sockets > ${limit}) { print "${MORE_MARK}"; exit }
  gsub(/  +/, " ")
  if (owners = index($0, "users:((")) $0 = substr($0, 1, owners + 64)
  print
}`;

export interface SnapshotSections {
  /** The option sets that worked; empty where none did. Without the one for TCP the answer is no sample. */
  tcpTier: string;
  udpTier: string;
  tcp: string[];
  udp: string[];
}

export const hasMoreSockets = ({ tcp, udp }: SnapshotSections): boolean =>
  [tcp, udp].some((lines) => lines.includes(MORE_MARK));

export function splitNetworkSections(output: string): SnapshotSections {
  const { tier: tcpTier, rest } = extractTier(output.split("\n"), TIER_MARK_TCP);
  const { tier: udpTier, rest: lines } = extractTier(rest, TIER_MARK_UDP);
  const at = lines.findIndex((line) => line.trim() === UDP_SECTION_MARK);
  return { tcpTier, udpTier, tcp: at < 0 ? lines : lines.slice(0, at), udp: at < 0 ? [] : lines.slice(at + 1) };
}

export const hasNetworkSample = ({ tcpTier }: SnapshotSections): boolean => tcpTier !== "";

function extractTier(lines: readonly string[], marker: string) {
  const isMarker = (line: string) => line.trim().startsWith(marker);
  const tier = lines.findLast(isMarker)?.trim().slice(marker.length).trim() ?? "";
  return { tier, rest: lines.filter((line) => !isMarker(line)) };
}
