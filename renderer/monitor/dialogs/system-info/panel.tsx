import type { ComponentProps, CSSProperties, ReactNode } from "react";
import { formatSize } from "../../../kit/format.ts";
import { joinClasses } from "../../../kit/join-classes.ts";
import { Needle } from "../../../kit/needle.tsx";
import { useText } from "../../../texts/index.ts";
import { clampPercent } from "./view-state.ts";

type Tone = NonNullable<ComponentProps<typeof Needle>["tone"]>;

interface PanelProps {
  title: string;
  tone: Tone | "off";
  /** Stands at the right end of the heading. */
  figure?: ReactNode;
  /** Half as wide, so that two panels stand side by side. */
  isHalf?: boolean;
  /** Without any, the panel says that it is waiting. */
  children: ReactNode;
}

export function Panel({ title, tone, figure, isHalf, children }: PanelProps) {
  const t = useText();
  return (
    <section className={joinClasses("system-info__panel", isHalf && "is-half")} aria-label={title}>
      <h3>
        <span className="system-info__accent" data-tone={tone} />
        {title}
        {figure}
      </h3>
      {children || <p className="system-info__quiet">{t("systemInfoExt.waitingData")}</p>}
    </section>
  );
}

export function Progress({ label, pct, h = 6, color }: { label: string; pct: number; h?: number; color: Tone }) {
  const heights = { "--needle": `${h}px`, "--needle-end-height": `${h + 3}px` } as CSSProperties;
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(clampPercent(pct))}
      className="system-info__progress"
      style={heights}
    >
      <Needle tone={color} share={pct / 100} />
    </div>
  );
}

/** How much of something is taken, in bytes and in percent. */
export function Usage({ used, total, pct }: { used: number; total: number; pct: number }) {
  return (
    <>
      <span className="system-info__quiet">{`${formatSize(used)} / ${formatSize(total)}`}</span>
      <span className="system-info__percent">{pct.toFixed(0)}%</span>
    </>
  );
}

export function Pairs({ pairs }: { pairs: readonly (readonly [label: string, value: string])[] }) {
  return (
    <dl className="system-info__pairs">
      {pairs.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd data-tooltip={value}>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
