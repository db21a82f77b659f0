/** How old a sample may be and still be shown as current. */
export const NETWORK_STALE_MS = 2500;
export const LATENCY_STALE_MS = 10_000;
export const MONITOR_STALE_MS = 10_000;

export function isSampleStale(sampledAt: number | undefined, now: number, maxAgeMs: number): boolean {
  const ageMs = now - (sampledAt ?? Number.NaN);
  return !Number.isFinite(ageMs) || ageMs > maxAgeMs;
}
