/** Percent of all CPUs above which the usage is a warning, and a danger. */
export const CPU_WARNING_THRESHOLD = 60;
export const CPU_DANGER_THRESHOLD = 85;

const THREAD_DECIMALS = 3;

/** The signal colour of a CPU usage, as a `Needle` takes it for its tone. */
export function cpuUsageColor(percent: number): "green" | "orange" | "red" {
  if (percent > CPU_DANGER_THRESHOLD) return "red";
  return percent > CPU_WARNING_THRESHOLD ? "orange" : "green";
}

/** A percentage of one CPU as the number of busy threads: 150 is "1.5". */
export function cpuPercentToThreads(percent: number | string): string {
  return formatThreads(Number.parseFloat(String(percent)) / 100);
}

/** A percentage of all CPUs as the number of busy threads: 50 of 8 threads is "4". */
export function cpuUsageToThreads(percent: number, totalThreads: number): string {
  return totalThreads > 0 ? formatThreads((percent / 100) * totalThreads) : "-";
}

export const totalThreadsOf = (cores: readonly number[] | undefined): number => cores?.length ?? 0;

const trimTrailingZeros = (text: string): string => (text.includes(".") ? text.replace(/\.?0*$/, "") : text);

const formatThreads = (threads: number): string =>
  Number.isFinite(threads) ? trimTrailingZeros(threads.toFixed(THREAD_DECIMALS)) : "-";
