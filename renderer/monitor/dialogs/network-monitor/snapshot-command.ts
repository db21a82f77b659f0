/** The option sets of `ss`, strongest first. Without `a` it leaves out the listening sockets and the state of UDP. */
export const TCP_TIERS = ["-tipna", "-tina", "-tna"];
export const UDP_TIERS = ["-unap", "-una"];
export const TIER_MARK_TCP = "---ZV_TCP_TIER---";
export const TIER_MARK_UDP = "---ZV_UDP_TIER---";
export const UDP_SECTION_MARK = "---ZV_NET_UDP---";
export const TCP_LINE_LIMIT = 2000;

export function buildNetworkSnapshotCommand(lineLimit: number, tcpStart = 0, udpStart = 0): string {
  return [
    `awk '{print "UPTIME "$1}' /proc/uptime 2>/dev/null`,
    'timeout_cmd=""',
    'if command -v timeout >/dev/null 2>&1; then timeout_cmd="timeout 5"; fi',
    tierChain(TCP_TIERS, tcpStart, TIER_MARK_TCP, lineLimit),
    `echo '${UDP_SECTION_MARK}'`,
    tierChain(UDP_TIERS, udpStart, TIER_MARK_UDP, lineLimit),
  ].join("; ");
}

/** `ss` pads every line to the longest, with hundreds of blanks where a socket has many owners; `tr` saves sending them. */
function tierChain(tiers: readonly string[], start: number, marker: string, lineLimit: number): string {
  const tried = tiers.slice(Math.max(0, Math.min(start, tiers.length - 1))).join(" ");
  const print = `echo "${marker}$tier"; printf '%s\\n' "$out" | head -${lineLimit} | tr -s ' '`;
  return `for tier in ${tried}; do if out=$($timeout_cmd ss $tier 2>/dev/null); then ${print}; break; fi; done`;
}

export interface SnapshotSections {
  /** The option sets that worked; empty where none did. Without the one for TCP the answer is no sample. */
  tcpTier: string;
  udpTier: string;
  tcp: string[];
  udp: string[];
}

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
