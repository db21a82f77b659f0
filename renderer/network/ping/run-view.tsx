/*
 * Lays out what a ping and a trace have in common: the buttons, the results table and the line
 * that stands in for missing rows. A tab passes its run, its column headers and its finished rows,
 * and the kind picks the texts. Whether the run is going decides the start label, the line under
 * an empty table and which button is enabled.
 */
import { type ReactNode, useEffect, useRef } from "react";
import { Button } from "../../kit/button.tsx";
import { Table } from "../../kit/table.tsx";
import { useText } from "../../texts/index.ts";

/**
 * The values are the last parts of text keys under pingMonitor. Both kinds need the same four
 * names, because the lookup is typed by those of ping.
 */
const TEXTS = {
  ping: { title: "pingTab", start: "startPing", running: "pinging", empty: "emptyPing" },
  trace: { title: "traceTab", start: "startTrace", running: "tracing", empty: "emptyTrace" },
} as const;

/**
 * The default names all that the shared view needs of a run. A tab puts its own run type there to
 * reach the samples or hops as well.
 */
export interface RunProps<Run = { isRunning: boolean; stop(): void }> {
  run: Run;
  /**
   * Already trimmed by the dialog. An empty one disables the start button.
   */
  target: string;
  onStart(): void;
}

interface RunViewProps extends RunProps {
  kind: keyof typeof TEXTS;
  /** Stands after the two buttons. */
  actions?: ReactNode;
  headers: ReactNode;
  rows: readonly ReactNode[];
}

/** The buttons that start and stop a ping or a trace, over the table of its results. */
export function RunView({ kind, actions, headers, rows, ...controls }: RunViewProps) {
  const t = useText();
  const text = (name: keyof typeof TEXTS.ping) => t(`pingMonitor.${TEXTS[kind][name]}`);
  const { isRunning } = controls.run;
  return (
    <>
      <div className="ping-dialog__actions">
        <RunButtons {...controls} startLabel={text(isRunning ? "running" : "start")} />
        {actions}
      </div>
      <div className="ping-dialog__results">
        <Table aria-label={text("title")}>
          <thead>
            <tr>{headers}</tr>
          </thead>
          <tbody>{rows}</tbody>
        </Table>
        {rows.length === 0 && <p className="ping-dialog__empty">{text(isRunning ? "running" : "empty")}</p>}
      </div>
    </>
  );
}

function RunButtons({ run, target, onStart, startLabel }: RunProps & { startLabel: string }) {
  const t = useText();
  const { isRunning } = run;
  const [start, stop] = [useRef<HTMLButtonElement>(null), useRef<HTMLButtonElement>(null)];
  // Compared with the new state, so that the effect acts on a change and leaves the focus alone
  // when the view first appears.
  const wasRunning = useRef(isRunning);
  // One of the two is always disabled, so the focus goes to the other.
  useEffect(() => {
    if (wasRunning.current === isRunning) return;
    wasRunning.current = isRunning;
    // When the stop button becomes disabled, the focus may still be on it or have fallen back to
    // the body. Anywhere else the user has chosen the place, and the end of a run must not pull
    // the focus away.
    const isFocusLeaving = [stop.current, document.body, null].includes(document.activeElement as HTMLElement | null);
    if (isRunning) stop.current?.focus();
    else if (isFocusLeaving) start.current?.focus();
  }, [isRunning, start, stop]);
  return (
    <>
      <Button ref={start} variant="primary" disabled={isRunning || !target} onClick={onStart}>
        {startLabel}
      </Button>
      <Button ref={stop} variant="secondary" disabled={!isRunning} onClick={run.stop}>
        {t("pingMonitor.stop")}
      </Button>
    </>
  );
}
