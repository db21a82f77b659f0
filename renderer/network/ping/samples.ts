/** A lost probe has the latency 0. */
export interface PingSample {
  seq: number;
  latency: number;
  ttl: number;
  /** For a probe that was never sent: why, as far as that is known. */
  failure?: string | undefined;
}

export const isPingSuccess = ({ latency }: { latency: number }): boolean => Number.isFinite(latency) && latency > 0;

/** The latencies are those of the replies; `loss` is a whole percentage of all probes that were sent. */
export function computePingStats(samples: readonly PingSample[]) {
  const sent = samples.filter(({ failure }) => failure === undefined);
  const latencies = sent.filter(isPingSuccess).map(({ latency }) => latency);
  const count = latencies.length;
  const loss = Math.round(((sent.length - count) / sent.length) * 100) || 0;
  if (count === 0) return { count, min: 0, max: 0, avg: 0, loss };
  const avg = latencies.reduce((sum, latency) => sum + latency) / count;
  return { count, min: Math.min(...latencies), max: Math.max(...latencies), avg, loss };
}

export const toCsv = (samples: readonly PingSample[]): string =>
  ["seq,latency,ttl", ...samples.map(({ seq, latency, ttl }) => `${seq},${latency},${ttl}`)].join("\r\n");

/** An IPv6 address holds colons, which Windows refuses in a name. */
export const csvFileName = (target: string): string =>
  `ping-${target.trim().replace(/[\p{Cc}<>:"/\\|?*]/gu, "_")}-${Date.now()}.csv`;
