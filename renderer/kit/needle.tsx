import { type CSSProperties, useState } from "react";
import { joinClasses } from "./join-classes.ts";
import "./needle.css";

/**
 * A glide takes a dozen frames. Below this change nobody would notice them, and an idle server's figures waver by a few
 * pixels all the time.
 */
const MIN_GLIDE_PERCENT = 4;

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
  const percent = Math.round(Math.min(1, Math.max(0, share || 0)) * 100);
  const [move, setMove] = useState({ from: percent, to: percent });
  if (move.to !== percent) setMove({ from: move.to, to: percent });
  const isGliding = !inCell && Math.abs(move.to - move.from) >= MIN_GLIDE_PERCENT;
  return (
    <span
      aria-hidden="true"
      className={joinClasses(
        "ui-needle",
        `ui-needle--${tone}`,
        inCell && "ui-needle--cell",
        isGliding && "is-gliding",
        className,
      )}
      style={{ "--share": `${percent}%` } as CSSProperties}
    >
      {marks.map((mark) => (
        <span key={mark} className="ui-needle__mark" style={{ left: `${mark * 100}%` }} />
      ))}
    </span>
  );
}
