/*
 * Turns a percentage into the share that Needle takes, so 40 gives 0.4, while a failure gives a
 * full red one.
 */
import { Needle } from "../kit/needle.tsx";

interface ProgressBarProps {
  /** A whole number from 0 to 100. */
  percent: number;
  label: string;
  hasFailed?: boolean;
}

export function ProgressBar({ percent, label, hasFailed = false }: ProgressBarProps) {
  return (
    <div role="progressbar" aria-label={label} aria-valuemin={0} aria-valuemax={100} aria-valuenow={percent}>
      <Needle share={hasFailed ? 1 : percent / 100} tone={hasFailed ? "red" : "accent"} />
    </div>
  );
}
