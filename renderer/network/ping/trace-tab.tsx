/*
 * Shows a trace as one row per hop, in the order in which the hops were first reported. A row
 * holds the address, its location as far as known, and the results of three probes. The shared run
 * view supplies the buttons and the table around them. An address is copied by a click.
 */
import type { TraceHop } from "../../../bridge/records/monitoring.ts";
import { Button } from "../../kit/button.tsx";
import { useText } from "../../texts/index.ts";
import { copyAddress } from "../copy-address.ts";
import { cityText } from "../ip-detail/describe-address.ts";
import { latencyTone } from "../latency-tone.ts";
import { type RunProps, RunView } from "./run-view.tsx";
import type { TraceRun } from "./use-trace-run.ts";

/**
 * Numbered from 1 for the column headings, so a latency is found at the number minus one.
 */
const PROBES = [1, 2, 3];

export function TraceTab(props: RunProps<TraceRun>) {
  const t = useText();
  return (
    <RunView
      {...props}
      kind="trace"
      headers={
        <>
          <th className="is-number ping-dialog__narrow">{t("pingMonitor.colHop")}</th>
          <th>{t("pingMonitor.colAddress")}</th>
          <th>{t("pingMonitor.colLocation")}</th>
          {PROBES.map((index) => (
            <th key={index} className="is-number ping-dialog__figure">
              {t("pingMonitor.colProbe", { index })}
            </th>
          ))}
        </>
      }
      rows={props.run.hops.map((hop) => <HopRow key={hop.hop} hop={hop} />)}
    />
  );
}

/**
 * The host is an asterisk when the hop did not make itself known. There is nothing to copy then,
 * so it is shown as plain text.
 */
function HopRow({ hop: { hop, host, geo, latencies } }: { hop: TraceHop }) {
  const t = useText();
  // Either part may be missing, and the slash appears just between two that are there.
  const location = geo ? [cityText(geo.city), geo.org].filter(Boolean).join("/") : "";
  return (
    <tr>
      <td className="is-number">{hop}</td>
      <td>
        {host === "*" ? (
          host
        ) : (
          <Button
            unstyled
            className="network-address"
            tooltip={t("pingMonitor.clickToCopyHost", { host })}
            onClick={() => void copyAddress(host, "pingMonitor")}
          >
            {host}
          </Button>
        )}
      </td>
      <td data-tooltip={location || undefined}>{location}</td>
      {PROBES.map((index) => (
        <ProbeCell key={index} latency={latencies[index - 1]} />
      ))}
    </tr>
  );
}

/**
 * Undefined means that there is no result, shown as a dash, and a negative latency that no answer
 * came, shown as an asterisk. Zero counts as a reply here, unlike in a ping run.
 */
function ProbeCell({ latency }: { latency: number | undefined }) {
  const hasReply = latency !== undefined && latency >= 0;
  const tone = hasReply ? latencyTone(latency) : "off";
  // Green is left unmarked, so that slow and unanswered probes stand out.
  return (
    <td className="is-number" data-latency-tone={tone === "green" ? undefined : tone}>
      {hasReply ? `${Math.round(latency)}ms` : latency === undefined ? "-" : "*"}
    </td>
  );
}
