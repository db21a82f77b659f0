import type { CSSProperties } from "react";
import { joinClasses } from "./join-classes.ts";
import "./needle.css";

interface NeedleProps {
  /** How much of the whole, from 0 to 1. */
  share: number;
  tone?: "accent" | "green" | "orange" | "red";
  /** Shares at which the tone changes, marked on the bar. */
  marks?: readonly number[];
  /** A finer bar for a cell of a table, which ends where its figures do. */
  inCell?: boolean;
  className?: string;
}

/** The bar under a live figure. The figure says the same in words, so assistive technology skips it. */
export function Needle({ share, tone = "accent", marks = [], inCell = false, className }: NeedleProps) {
  // In whole percent: a move that nobody can see would still be drawn in a dozen frames.
  const width = `${Math.round(Math.min(1, Math.max(0, share || 0)) * 100)}%`;
  return (
    <span
      aria-hidden="true"
      className={joinClasses("ui-needle", `ui-needle--${tone}`, inCell && "ui-needle--cell", className)}
      style={{ "--share": width } as CSSProperties}
    >
      {marks.map((mark) => (
        <span key={mark} className="ui-needle__mark" style={{ left: `${mark * 100}%` }} />
      ))}
    </span>
  );
}
