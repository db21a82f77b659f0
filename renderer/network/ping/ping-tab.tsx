/*
 * Shows a ping run as a table with the newest probe on top, and offers its samples as a CSV file.
 * The run comes in through the props, and the shared run view adds the start and stop buttons.
 * Statistics and rows are worked out from the samples on each render, so nothing here has to be
 * kept in step with the run. The export goes through the core, first for a path and then for the
 * writing.
 */
import { Button } from "../../kit/button.tsx";
import { Needle } from "../../kit/needle.tsx";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { t, useText } from "../../texts/index.ts";
import { latencyTone } from "../latency-tone.ts";
import { type RunProps, RunView } from "./run-view.tsx";
import { computePingStats, csvFileName, isPingSuccess, type PingSample, toCsv } from "./samples.ts";
import type { PingRun } from "./use-ping-run.ts";

/** The latency at which a bar fills its column. */
const FULL_BAR_MS = 500;

export function PingTab(props: RunProps<PingRun>) {
  const t = useText();
  // The host of the run, not the text in the field, which may have been edited since. The exported
  // file is named after the host that gave the samples.
  const { host, samples } = props.run;
  return (
    <RunView
      {...props}
      kind="ping"
      actions={
        <>
          <Button variant="secondary" disabled={samples.length === 0} onClick={() => void exportCsv(samples, host)}>
            {t("pingMonitor.exportCsv")}
          </Button>
          <Statistics samples={samples} />
        </>
      }
      headers={
        <>
          <th className="is-number ping-dialog__narrow">Seq</th>
          <th className="is-number ping-dialog__figure">{t("pingMonitor.colLatency")}</th>
          <th className="is-number ping-dialog__figure">TTL</th>
          <th>{t("pingMonitor.colLatencyBar")}</th>
        </>
      }
      rows={samples.toReversed().map((sample) => <SampleRow key={sample.seq} sample={sample} />)}
    />
  );
}

/**
 * Stays hidden until the first reply, because without one there is no minimum, maximum or average
 * to show.
 */
function Statistics({ samples }: { samples: readonly PingSample[] }) {
  const t = useText();
  const { count, loss, min, max, avg } = computePingStats(samples);
  if (count === 0) return null;
  return (
    <div className="ping-dialog__statistics">
      <span>{t("pingMonitor.packetCount", { count })}</span>
      <span data-latency-tone={loss > 0 ? "red" : undefined}>
        {t("pingMonitor.packetLoss")} {loss}%
      </span>
      <span>{t("pingMonitor.minLatency", { value: Math.round(min) })}</span>
      <span>{t("pingMonitor.maxLatency", { value: Math.round(max) })}</span>
      <span>{t("pingMonitor.avgLatency", { value: Math.round(avg) })}</span>
    </div>
  );
}

/**
 * Tells three cases apart: a reply with its time and bar, a timeout, and a probe that was never
 * sent, whose reason takes the place of the bar. A reply of 250 ms fills half the column, 250 /
 * 500, and is red.
 */
function SampleRow({ sample }: { sample: PingSample }) {
  const t = useText();
  const isReply = isPingSuccess(sample);
  const wasSent = sample.failure === undefined;
  const tone = isReply ? latencyTone(sample.latency) : "red";
  return (
    <tr>
      <td className="is-number">{sample.seq}</td>
      <td className="is-number" data-latency-tone={tone}>
        {isReply ? `${Math.round(sample.latency)} ms` : t(`pingMonitor.${wasSent ? "timeout" : "failed"}`)}
      </td>
      <td className="is-number">{sample.ttl || "-"}</td>
      <td data-tooltip-overflow>
        {isReply ? <Needle share={sample.latency / FULL_BAR_MS} tone={tone} /> : sample.failure}
      </td>
    </tr>
  );
}

/**
 * Exports the samples as they were at the click. Probes that arrive while the save dialog is open
 * are not in the file, since each new sample makes a new array.
 */
async function exportCsv(samples: readonly PingSample[], target: string): Promise<void> {
  const { system } = window.zyravik;
  try {
    const filters = [{ name: "CSV", extensions: ["csv"] }];
    const file = await system.saveDialog({
      title: t("pingMonitor.exportCsv"),
      defaultPath: csvFileName(target),
      filters,
    });
    // No path means that the user cancelled, which calls for no notice.
    if (!file) return;
    await system.writeTextFile(file, toCsv(samples));
    notify("success", t("pingMonitor.exported"));
  } catch (error) {
    // Reached when the save dialog fails as well as when the writing does.
    notify("error", t("pingMonitor.exportFailed", { message: errorMessage(error) }));
  }
}
