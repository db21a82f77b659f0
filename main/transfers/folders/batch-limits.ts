const BATCH_CONCURRENCY = 48;
/** With a rate limit, only as many files are in flight as can be transferred in this time. */
const SECONDS_IN_FLIGHT = 5;

export function batchConcurrencyFor(files: { size: number }[], rateLimit: number): number {
  const averageSize = files.reduce((sum, { size }) => sum + size, 0) / Math.max(1, files.length);
  if (rateLimit <= 0 || averageSize === 0) return BATCH_CONCURRENCY;
  return Math.max(1, Math.min(BATCH_CONCURRENCY, Math.floor((rateLimit * SECONDS_IN_FLIGHT) / averageSize)));
}

/** Returns how long a file may wait while no transfer of its session makes progress. */
export function perFileTimeoutMs(size: number, rateLimit: number, concurrency: number): number {
  const baseMs = Math.max(30_000, Math.ceil(size / 65_536) * 1000);
  if (rateLimit <= 0) return baseMs;
  const queueMs = Math.ceil(((concurrency * Math.max(1, size)) / rateLimit) * 1000) * 2;
  return Math.max(baseMs, queueMs + 15_000);
}
