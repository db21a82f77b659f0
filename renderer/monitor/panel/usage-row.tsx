import type { ComponentProps, ReactNode } from "react";
import { formatSize } from "../../kit/format.ts";
import { Needle } from "../../kit/needle.tsx";

interface UsageRowProps extends Pick<ComponentProps<typeof Needle>, "tone" | "marks"> {
  label: ReactNode;
  percent?: number;
  /** At the start of the bar: the share in words, or why there is none. */
  children: ReactNode;
  /** At its end. */
  detail?: string;
  tooltip?: string;
}

/** A label, and a figure over its needle. */
export function UsageRow({ label, percent = 0, children, detail, tooltip, ...needle }: UsageRowProps) {
  return (
    <div className="monitor-row monitor-row--usage" data-tooltip={tooltip}>
      <span className="monitor-row__label">{label}</span>
      <span className="monitor-row__figure">{children}</span>
      <span className="monitor-row__detail">{detail}</span>
      <Needle share={percent / 100} {...needle} />
    </div>
  );
}

export const formatUsedOfTotal = (used: number, total: number): string => `${formatSize(used)}/${formatSize(total)}`;

export const wholePercentOf = (used: number, total: number): number =>
  total > 0 ? Math.min(100, Math.round((used / total) * 100)) : 0;
