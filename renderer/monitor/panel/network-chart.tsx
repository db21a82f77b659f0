import { memo, useLayoutEffect, useRef, useState } from "react";
import { useText } from "../../texts/index.ts";
import type { NetworkBar } from "../history.ts";
import {
  type ChartLayout,
  formatNetworkScale,
  layOutChart,
  NET_BAR_SLOT_WIDTH_PX,
  NET_GAP_WIDTH_PX,
} from "./chart-layout.ts";

const WIDTH_UNTIL_MEASURED_PX = 30 * NET_BAR_SLOT_WIDTH_PX;
const SCALE_SHARES = [1, 2 / 3, 1 / 3];

/** One bar a second, the newest at the right. Each series is a single path, so a new bar changes two attributes. */
export const NetworkChart = memo(function NetworkChart({ bars }: { bars: readonly NetworkBar[] }) {
  const t = useText();
  const plot = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState(WIDTH_UNTIL_MEASURED_PX);
  const hasBars = useRef(bars.length > 0);
  useLayoutEffect(() => {
    const element = plot.current;
    if (!element) return;
    const measure = () => setWidth((known) => element.clientWidth || known);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    // Without bars the observer is soon enough, and a new window is not laid out twice before its first frame.
    if (hasBars.current) measure();
    return () => observer.disconnect();
  }, []);

  const layout = layOutChart(bars, width);
  return (
    <div className="monitor-chart">
      <div className="monitor-chart__scale">
        {layout.bars.length > 1 &&
          layout.axisMax > 0 &&
          SCALE_SHARES.map((share) => <span key={share}>{formatNetworkScale(layout.axisMax * share)}</span>)}
      </div>
      <div ref={plot} className="monitor-chart__plot">
        <svg aria-hidden="true" viewBox={`0 0 ${width} 100`} preserveAspectRatio="none">
          <path className="is-sent" d={seriesPath(layout, "tx")} />
          <path className="is-received" d={seriesPath(layout, "rx")} />
        </svg>
        {layout.gaps.map(({ id, x, seconds }) => (
          <span
            key={id}
            role="img"
            className="monitor-chart__gap"
            style={{ left: x, width: NET_GAP_WIDTH_PX }}
            aria-label={t("monitor.netGap", { seconds })}
            data-tooltip={t("monitor.netGap", { seconds })}
          />
        ))}
      </div>
    </div>
  );
});

function seriesPath({ bars, axisMax }: ChartLayout, series: "rx" | "tx"): string {
  if (axisMax === 0) return ""; // Against no scale, a warm-up bar of a few bytes would fill the chart.
  const rectangles = bars.map(({ bar, x }) => {
    const percent = Math.min(((bar[series] ?? 0) / axisMax) * 100, 100);
    return percent > 0 ? `M${x} 100v${(-percent).toFixed(1)}h${NET_BAR_SLOT_WIDTH_PX}V100z` : "";
  });
  return rectangles.join("");
}
