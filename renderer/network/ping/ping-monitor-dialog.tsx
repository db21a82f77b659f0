/*
 * Lets the user enter a host and ping or trace it, with the results on two tabs. Both runs are
 * held here and not in the tabs, so a change of tab neither stops a run nor loses its results. The
 * Enter key, the start buttons and the automatic start all go through one function, which takes
 * the trimmed text of the field. While either run is going, the field is read-only, so the text
 * keeps matching the host being probed.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../kit/button.tsx";
import { useImeCompositionGuard } from "../../kit/composition.ts";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { SegmentedControl } from "../../kit/segmented-control.tsx";
import { SuggestionInput } from "../../kit/suggestion-input.tsx";
import { useAppStore } from "../../state/app-store.ts";
import type { DialogProps } from "../../state/open-dialog.ts";
import { useText } from "../../texts/index.ts";
import { PingTab } from "./ping-tab.tsx";
import { loadPingTargetHistory, rememberPingTarget } from "./target-history.ts";
import { TraceTab } from "./trace-tab.tsx";
import { usePingRun } from "./use-ping-run.ts";
import { useTraceRun } from "./use-trace-run.ts";
import "../network.css";

/** A public DNS resolver that answers pings from everywhere. */
const DEFAULT_PING_TARGET = "1.1.1.1";
const AUTO_START_DELAY_MS = 100;

/** Pings and traces one host. Both can run at once, each on its tab. */
export function PingMonitorDialog({ onClose }: DialogProps) {
  const t = useText();
  // Read once, when the dialog opens. Later changes in the store do not reach a dialog that is
  // already open.
  const [{ pingTarget, pingAutoStart, pingInitialTab }] = useState(useAppStore.getState);
  const [typed, setTyped] = useState(pingTarget || DEFAULT_PING_TARGET);
  const [history, setHistory] = useState(loadPingTargetHistory);
  const [tab, setTab] = useState(pingInitialTab);
  const { isComposing, ...composition } = useImeCompositionGuard();
  const ping = usePingRun();
  const trace = useTraceRun();
  const target = typed.trim();

  // Starts the given kind of run. Just a ping target enters the history, since a trace returns
  // before that step. A second start during a run is ignored by the run itself.
  function start(kind: typeof tab): void {
    if (!target) return;
    if (kind === "trace") {
      trace.start(target);
      return;
    }
    setHistory(rememberPingTarget(target));
    void ping.start(target);
  }

  // An effect event sees the state of the latest render, so the timer starts with the text that is
  // in the field when it fires, without making the effect depend on that text.
  const startByItself = useEffectEvent(() => start(pingInitialTab));
  useEffect(() => {
    if (!pingAutoStart) return;
    const timer = setTimeout(startByItself, AUTO_START_DELAY_MS);
    // A dialog closed within the delay sends nothing.
    return () => clearTimeout(timer);
  }, [pingAutoStart]);

  return (
    <DialogShell
      title={t("pingMonitor.title")}
      className="ping-dialog"
      contentClassName="ping-dialog__body"
      onClose={onClose}
      headerActions={
        <SuggestionInput
          {...composition}
          className="ping-dialog__target"
          value={typed}
          suggestions={history}
          placeholder={t("pingMonitor.targetAddress")}
          aria-label={t("pingMonitor.targetAddress")}
          spellCheck={false}
          readOnly={ping.isRunning || trace.isRunning}
          data-dialog-initial-focus={pingAutoStart ? undefined : true}
          onFocus={(event) => event.currentTarget.select()}
          onChange={setTyped}
          onKeyDown={(event) => {
            // An Enter that belongs to an input method's composition must not start a run.
            if (event.key !== "Enter" || isComposing(event)) return;
            event.preventDefault(); // or the same key would press Stop, which takes the focus
            start(tab);
          }}
        />
      }
      footer={
        <Button variant="secondary" onClick={onClose}>
          {t("pingMonitor.close")}
        </Button>
      }
    >
      <SegmentedControl<typeof tab>
        className="ping-dialog__tabs"
        label={t("pingMonitor.title")}
        value={tab}
        onChange={setTab}
        options={[
          { value: "ping", label: t("pingMonitor.pingTab") },
          { value: "trace", label: t("pingMonitor.traceTab") },
        ]}
      />
      {tab === "ping" ? (
        <PingTab run={ping} target={target} onStart={() => start("ping")} />
      ) : (
        <TraceTab run={trace} target={target} onStart={() => start("trace")} />
      )}
    </DialogShell>
  );
}
