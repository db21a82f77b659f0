/*
 * Draws the CPU panel: overall usage, load averages and a tile with a small curve for each logical
 * processor. CpuPanel shows a waiting text until there is a usage figure, and the tiles appear
 * only for more than one core. The same colour function serves the panel and the tiles, each with
 * its own usage.
 */
import type { CSSProperties } from "react";
import { joinClasses } from "../../../kit/join-classes.ts";
import { useText } from "../../../texts/index.ts";
import { cpuUsageColor } from "../../cpu-figures.ts";
import { Panel, Progress } from "./panel.tsx";
import type { SystemLiveInfo } from "./parsers.ts";
import { type CoreHistory, clampPercent, type SystemInfoViewState } from "./view-state.ts";

/** With more threads than this, a history shows only under the pointer or with the focus. */
const MAX_THREADS_WITH_HISTORY = 16;
const MAX_THREADS_WITHOUT_SCROLLING = 64;

interface CpuPanelProps {
  cpu: SystemInfoViewState["cpu"];
  threadCount?: number;
  live?: SystemLiveInfo;
  history: CoreHistory;
}

export function CpuPanel({ cpu: { usage, cores }, threadCount, live, history }: CpuPanelProps) {
  const t = useText();
  const tone = cpuUsageColor(usage ?? 0);
  if (usage === undefined) {
    return (
      <Panel title="CPU" tone={tone}>
        <p className="system-info__quiet">{t("systemInfoExt.cpuWaiting")}</p>
      </Panel>
    );
  }
  // A thread count that is missing or 0 leaves the title as plain "CPU".
  const coreLabel = threadCount ? ` ${t("systemInfo.coreCount", { count: threadCount })}` : "";
  return (
    <Panel
      title={`CPU${coreLabel}`}
      tone={tone}
      figure={
        <span className="system-info__figure" data-tone={tone}>
          {usage.toFixed(0)}%
        </span>
      }
    >
      <Progress label="CPU" pct={usage} color={tone} />
      <p className="system-info__line">
        <span className="system-info__quiet">{t("systemInfo.load")}</span>
        {live ? (
          <span data-tooltip={t("systemInfoExt.loadWindow")}>
            {[live.load1, live.load5, live.load15].map((load) => load.toFixed(2)).join(" / ")}
          </span>
        ) : (
          <span>{t("systemInfoExt.waitingData")}</span>
        )}
      </p>
      {cores.length > 1 && <ThreadGrid cores={cores} history={history} />}
    </Panel>
  );
}

/**
 * The tint of a tile follows its usage but stays between 8 and 38 percent: usage 50 gives 19,
 * while usage 10 would give 3.8 and is raised to 8. A thread with no history yet gets a curve of
 * its present value alone.
 */
function ThreadGrid({ cores, history }: { cores: readonly number[]; history: CoreHistory }) {
  const t = useText();
  // Dense tiles also take the keyboard focus, so that their history can be reached without a
  // pointer.
  const isDense = cores.length > MAX_THREADS_WITH_HISTORY;
  const scrolls = cores.length > MAX_THREADS_WITHOUT_SCROLLING;
  return (
    <>
      <p className="system-info__line system-info__quiet">
        <span>{t("systemInfoExt.perCore")}</span>
        <span>{t("systemInfoExt.logicalProcessors", { count: cores.length })}</span>
      </p>
      <ul className={joinClasses("system-info__threads", isDense && "is-dense", scrolls && "scrolls")}>
        {[...cores.entries()].map(([thread, usage]) => (
          <li
            key={thread}
            tabIndex={isDense ? 0 : undefined}
            data-tone={cpuUsageColor(usage)}
            data-tooltip={t("systemInfoExt.coreTooltip", { index: thread, usage: usage.toFixed(1) })}
            style={{ "--tint": `${Math.max(8, Math.min(38, usage * 0.38))}%` } as CSSProperties}
          >
            <CoreSparkline values={history.values[thread] ?? [usage]} />
            <span>{`C${thread} ${usage.toFixed(0)}%`}</span>
          </li>
        ))}
      </ul>
    </>
  );
}

/**
 * An empty list draws a flat line along the bottom.
 */
function CoreSparkline({ values }: { values: readonly number[] }) {
  const points = values.map((value, place) => {
    // A single value stands in the middle, since the division would be 0 / 0; three values stand
    // at 0, 50 and 100.
    const x = values.length === 1 ? 50 : (place / (values.length - 1)) * 100;
    // SVG's y axis points down, so 0 percent lies at 38, 50 at 21 and 100 at 4, which leaves a
    // little room above the peak.
    return `${x.toFixed(1)},${(38 - clampPercent(value) * 0.34).toFixed(1)}`;
  });
  return (
    <svg viewBox="0 0 100 38" preserveAspectRatio="none" aria-hidden="true">
      <polyline points={points.join(" ") || "0,38 100,38"} />
    </svg>
  );
}
