/*
 * Draws the given processes as a table in the order in which they come; the rank is simply the
 * place in the array, so sorting is up to the caller. A share is measured against the listed
 * processes together, not against all sockets of the server.
 */
import { Table } from "../../../kit/table.tsx";
import { useText } from "../../../texts/index.ts";
import { Placeholder, ShareCell } from "../controls.tsx";
import { type NetworkProcessRow, sumRates, trafficOf } from "./socket-figures.ts";
import { RateCells } from "./socket-row.tsx";

export function ProcessRanking({ processes }: { processes: readonly NetworkProcessRow[] }) {
  const t = useText();
  if (processes.length === 0) return <Placeholder>{t("networkMonitor.noProcessData")}</Placeholder>;
  // Without any traffic the sum is 0; dividing by 1 instead gives each row 0% rather than NaN.
  const allTraffic = trafficOf(sumRates(processes)) || 1;
  return (
    <div className="network-monitor__ranking">
      <Table className="monitor-dialog__table">
        <thead>
          <tr>
            <th className="is-number network-monitor__rank">#</th>
            <th>{t("networkMonitor.process")}</th>
            {(["connections", "download", "upload", "ratio"] as const).map((column) => (
              <th key={column} className="is-number">
                {t(`networkMonitor.${column}`)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {processes.map((process, place) => {
            // Rates that add up to 300 and 100 bytes per second give 75% and 25%. Each share is
            // rounded on its own, so the column need not add up to 100.
            const share = (trafficOf(process) * 100) / allTraffic;
            return (
              <tr key={process.name}>
                <td className="is-number">{place + 1}</td>
                <td data-tooltip={process.name}>{process.name}</td>
                <td className="is-number">{process.count}</td>
                <RateCells {...process} />
                <ShareCell percent={share} tone={process.txRate > process.rxRate ? "orange" : "green"}>
                  {share.toFixed(0)}%
                </ShareCell>
              </tr>
            );
          })}
        </tbody>
      </Table>
    </div>
  );
}
