/*
 * Shows the sockets of a session in a sortable, windowed table with a menu for each row. Rows come
 * in already filtered and are sorted here, while the order itself belongs to the parent. Opening a
 * menu selects the socket's pid and keeps the socket, from which the menu's entries are built;
 * these copy details or send a signal to the process.
 */
import { useCallback, useMemo, useState } from "react";
import type { Confirm } from "../../../kit/question/confirm.ts";
import { type Translate, useText } from "../../../texts/index.ts";
import { Placeholder } from "../controls.tsx";
import { copyToClipboard } from "../copy-to-clipboard.ts";
import { type KillSignal, killProcess } from "../kill-process.ts";
import { type MenuPoint, RowMenu, type RowMenuItem } from "../row-menu.tsx";
import { type SortOrder, sortRows } from "../sort-order.ts";
import { type Column, WindowedTable } from "../windowed-table.tsx";
import { SocketRow } from "./socket-row.tsx";
import type { NetworkSocketRow } from "./sockets.ts";

const SOCKET_ROW_HEIGHT = 28;

/**
 * The two optional fields are left out, so their columns have no sorting.
 */
type SocketSortField = Exclude<keyof NetworkSocketRow, "pid" | "processName">;
export type SocketOrder = SortOrder<SocketSortField>;

interface SocketTableProps {
  sessionId: string;
  /** The rows that have passed the filter. */
  rows: readonly NetworkSocketRow[];
  isAwaitingRows: boolean;
  /** Otherwise nothing is known of the server's sockets, not even that there are none. */
  hasData: boolean;
  order: SocketOrder;
  onOrderChange(order: SocketOrder): void;
  confirm: Confirm;
}

/** The sockets of one session; give it that session's id as its key, so that no open menu outlives it. */
export function SocketTable({
  sessionId,
  rows,
  isAwaitingRows,
  hasData,
  order,
  onOrderChange,
  confirm,
}: SocketTableProps) {
  const t = useText();
  // Holds the socket itself, not its place, so that a refresh or a new order under an open menu
  // can't turn the menu to another process.
  const [menu, setMenu] = useState<{ at: MenuPoint; socket: NetworkSocketRow }>();
  // A pid rather than a row: all sockets of the chosen process are highlighted together.
  const [selectedPid, setSelectedPid] = useState<number>();
  const noRows = hasData ? "networkMonitor.noMatchingConn" : "monitor.emptyState.empty";
  const sorted = useMemo(() => sortRows(rows, order), [rows, order]);
  const clearSelection = useCallback(() => setSelectedPid(undefined), []);
  // This handler and the one above keep their identity, without which the memo of the rows would
  // have no effect.
  const openMenu = useCallback((socket: NetworkSocketRow, at: MenuPoint) => {
    setSelectedPid(socket.pid);
    setMenu({ at, socket });
  }, []);

  function handleSort(field: SocketSortField): void {
    // A new column starts ascending; further clicks on it alternate, descending first.
    const turnsDown = field === order.field && order.direction === "ascending";
    onOrderChange({ field, direction: turnsDown ? "descending" : "ascending" });
  }

  function menuGroups({ pid, processName }: NetworkSocketRow): RowMenuItem[][] {
    const pidLabel = pid ? `PID ${pid}` : t("networkMonitor.unknownProcess");
    // With name and pid this reads "nginx (PID 812)", with one of them just "nginx" or "PID 812",
    // and with neither the text for an unknown process.
    const name = processName && pid ? `${processName} (${pidLabel})` : (processName ?? pidLabel);
    const copies = (text: string, label: string) => () =>
      copyToClipboard(text, { copied: t("networkMonitor.copied", { label }), failed: t("networkMonitor.copyFailed") });
    const copyInfo = { text: t("networkMonitor.copyProcessInfo"), run: copies(name, t("networkMonitor.processInfo")) };
    // Without a pid there is nothing to send a signal to, so copying is all that is offered.
    if (!pid) return [[copyInfo]];
    const target = { sessionId, pid, name: processName ?? "" };
    // The confirm function goes along to the kill. Nothing here waits for the outcome.
    const kills = (signal: KillSignal) => () => void killProcess(confirm, target, signal);
    return [
      [copyInfo, { text: `${t("processManager.copyPid")}: ${pid}`, run: copies(String(pid), "PID") }],
      [
        { text: t("networkMonitor.terminateProcess"), run: kills("TERM") },
        { text: t("processManager.forceKill"), run: kills("KILL"), isDangerous: true },
      ],
    ];
  }

  return (
    <>
      <WindowedTable
        aria-label={t("networkMonitor.connections")}
        columns={socketColumns(t)}
        order={order}
        onSort={handleSort}
        rows={sorted}
        rowHeightPx={SOCKET_ROW_HEIGHT}
        placeholder={
          <Placeholder isBusy={isAwaitingRows}>{t(isAwaitingRows ? "networkMonitor.loading" : noRows)}</Placeholder>
        }
        // By place: sockets that share a port look alike in every field.
        renderRow={(socket, place) => (
          <SocketRow
            key={place}
            socket={socket}
            isSelected={selectedPid !== undefined && socket.pid === selectedPid}
            onClick={clearSelection}
            onOpenMenu={openMenu}
          />
        )}
      />
      {menu && (
        <RowMenu
          at={menu.at}
          groups={menuGroups(menu.socket)}
          onChosen={() => setMenu(undefined)}
          onDismiss={() => {
            setMenu(undefined);
            // Dismissing also drops the highlight, whereas the handler for a chosen entry only
            // closes the menu, so the process stays marked.
            clearSelection();
          }}
        />
      )}
    </>
  );
}

/**
 * The order has to match the cells that a socket row puts out, since header and cell are paired by
 * position alone. Both port columns have the same header and differ in the field they sort by.
 */
function socketColumns(t: Translate): Column<SocketSortField>[] {
  return [
    { header: t("networkMonitor.protocol"), widthPx: 88, sortsBy: "protocol" },
    { header: t("networkMonitor.state"), widthPx: 92, sortsBy: "state" },
    { header: t("networkMonitor.localAddress"), widthPx: 124, grows: true, sortsBy: "localAddress" },
    { header: t("networkMonitor.port"), widthPx: 60, sortsBy: "localPort", isNumber: true },
    { header: t("networkMonitor.remoteAddress"), widthPx: 124, grows: true, sortsBy: "remoteAddress" },
    { header: t("networkMonitor.port"), widthPx: 60, sortsBy: "remotePort", isNumber: true },
    { header: t("networkMonitor.pid"), widthPx: 72, isNumber: true },
    { header: t("networkMonitor.process"), widthPx: 124 },
    { header: t("networkMonitor.download"), widthPx: 88, sortsBy: "rxRate", isNumber: true },
    { header: t("networkMonitor.upload"), widthPx: 96, sortsBy: "txRate", isNumber: true },
  ];
}
