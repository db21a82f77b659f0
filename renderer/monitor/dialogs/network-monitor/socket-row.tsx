/*
 * Draws one socket as a table row, and supplies the pair of rate cells that the process ranking
 * uses too. The row is memoised: it is drawn again only when its socket, its selection or a
 * handler changes, so the parent has to pass handlers that stay the same between renders.
 */
import { memo } from "react";
import { type PlainTextKey, useText } from "../../../texts/index.ts";
import { type MenuPoint, menuRowAttributes } from "../row-menu.tsx";
import { fmtRate } from "./socket-figures.ts";
import type { NetworkSocketRow } from "./sockets.ts";

/**
 * Keys are in upper case, as the lookup converts the state first. The three FIN-WAIT forms share
 * one label.
 */
const STATE_BADGES: Partial<Record<string, [stateLabel: PlainTextKey, stateColor: string]>> = {
  ESTAB: ["networkMonitor.stateEstablished", "green"],
  ESTABLISHED: ["networkMonitor.stateEstablished", "green"],
  LISTEN: ["networkMonitor.stateListen", "orange"],
  "TIME-WAIT": ["networkMonitor.stateTimeWait", "orange"],
  "CLOSE-WAIT": ["networkMonitor.stateCloseWait", "orange"],
  "LAST-ACK": ["networkMonitor.stateLastAck", "orange"],
  CLOSING: ["networkMonitor.stateClosing", "orange"],
  "FIN-WAIT": ["networkMonitor.stateFinWait", "red"],
  "FIN-WAIT-1": ["networkMonitor.stateFinWait", "red"],
  "FIN-WAIT-2": ["networkMonitor.stateFinWait", "red"],
  "SYN-SENT": ["networkMonitor.stateSynSent", "red"],
  "SYN-RECV": ["networkMonitor.stateSynRecv", "red"],
  CLOSE: ["networkMonitor.stateClosed", "off"],
};

interface SocketRowProps {
  socket: NetworkSocketRow;
  isSelected: boolean;
  onClick(): void;
  onOpenMenu(socket: NetworkSocketRow, at: MenuPoint): void;
}

export const SocketRow = memo(function SocketRow({ socket, isSelected, onClick, onOpenMenu }: SocketRowProps) {
  const t = useText();
  // A state without a badge, such as the "UDP" that the parser gives to UDP rows, has no label and
  // is shown as it stands, in the tone "off".
  const [stateLabel, stateColor = "off"] = STATE_BADGES[socket.state.toUpperCase()] ?? [];
  const { localAddress, localPort, remoteAddress, remotePort } = socket;
  const state = stateLabel ? t(stateLabel) : socket.state;
  const ends = `${localAddress || "*"}:${localPort || "-"} → ${remoteAddress || "*"}:${remotePort || "-"}`;
  return (
    <tr
      {...menuRowAttributes((at) => onOpenMenu(socket, at))}
      aria-label={[ends, state, socket.processName].filter(Boolean).join(", ")}
      className={isSelected ? "is-selected" : undefined}
      onClick={onClick}
    >
      <td>{socket.protocol.toUpperCase()}</td>
      <td data-tone={stateColor}>{state}</td>
      <EndpointCells address={localAddress} port={localPort} />
      <EndpointCells address={remoteAddress} port={remotePort} />
      <td className="is-number">{socket.pid ?? "-"}</td>
      <td data-tooltip-overflow>{socket.processName ?? "-"}</td>
      <RateCells {...socket} />
    </tr>
  );
});

/**
 * Yields two cells, not one, so a row that uses it must have a column for the address and another
 * for the port.
 */
function EndpointCells({ address, port }: { address: string; port: number }) {
  return (
    <>
      <td data-tooltip-overflow>{address || "*"}</td>
      <td className="is-number">{port || "-"}</td>
    </>
  );
}

/**
 * Download comes first, then upload; the headers of both tables rely on this order. A rate of 0 is
 * toned down, so that active sockets stand out.
 */
export function RateCells({ rxRate, txRate }: { rxRate: number; txRate: number }) {
  return (
    <>
      <td className="is-number" data-tone={rxRate > 0 ? "green" : "off"}>
        {fmtRate(rxRate)}
      </td>
      <td className="is-number" data-tone={txRate > 0 ? "orange" : "off"}>
        {fmtRate(txRate)}
      </td>
    </>
  );
}
