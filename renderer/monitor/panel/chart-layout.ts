import type { NetworkBar } from "../history.ts";

export const NET_BAR_SLOT_WIDTH_PX = 2;
export const NET_GAP_WIDTH_PX = 4;
const NET_GAP_THRESHOLD_MS = 2500;

export interface ChartLayout {
  /** The bars that fit, oldest first, each with its distance from the chart's left edge. */
  bars: { bar: NetworkBar; x: number }[];
  /** Where no bar was made for a while. */
  gaps: { id: number; x: number; seconds: number }[];
  /** The rate at the top edge; only what is in sight sets it, and no warm-up bar. 0 without traffic. */
  axisMax: number;
}

/** Lays the bars out from the right edge. A single bar is no chart yet. */
export function layOutChart(history: readonly NetworkBar[], width: number): ChartLayout {
  const bars: ChartLayout["bars"] = [];
  const gaps: ChartLayout["gaps"] = [];
  let x = width;
  for (const bar of history.length > 1 ? history.toReversed() : []) {
    const next = bars[0]?.bar;
    const pauseMs = next?.at !== undefined && bar.at !== undefined ? next.at - bar.at : 0;
    if (pauseMs > NET_GAP_THRESHOLD_MS) {
      x -= NET_GAP_WIDTH_PX;
      if (x >= 0) gaps.unshift({ id: bar.id, x, seconds: Math.round(pauseMs / 1000) });
    }
    x -= NET_BAR_SLOT_WIDTH_PX;
    if (x < 0) break;
    bars.unshift({ bar, x });
  }
  return { bars, gaps, axisMax: deriveAxisMax(bars.map(({ bar }) => bar)) };
}

function deriveAxisMax(bars: NetworkBar[]): number {
  return Math.max(0, ...bars.flatMap(({ warm, rx, tx }) => (warm ? [] : [rx ?? 0, tx ?? 0])));
}

/** One decimal place tells the three lines apart. What would be rounded up to 1024 is one of the next unit. */
export function formatNetworkScale(bytesPerSecond: number): string {
  if (Math.round(bytesPerSecond) < 1024) return `${Math.round(bytesPerSecond)}B/s`;
  const kibibytes = (bytesPerSecond / 1024).toFixed(1);
  return Number(kibibytes) < 1024 ? `${kibibytes}K/s` : `${(bytesPerSecond / 1024 ** 2).toFixed(1)}M/s`;
}
