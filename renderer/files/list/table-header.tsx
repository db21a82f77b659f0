/*
 * Draws the head row of the file table, one sortable cell for each visible column. Visibility and
 * widths come from one store, the sort order from another, so a cell renders again when its own
 * values change. A click on a cell, or Enter or Space while it has the focus, sorts by its column.
 * The handle inside each cell changes the width by pointer or arrow keys, and it keeps its clicks
 * and arrow keys from the cell around it.
 */
import { type KeyboardEvent, memo, type PointerEvent, useRef } from "react";
import { joinClasses } from "../../kit/join-classes.ts";
import { COLUMNS, type Column, DEFAULT_COLUMN_WIDTHS } from "../../state/file-columns.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { useText } from "../../texts/index.ts";
import { handleSort, usePanelStore } from "../panel-store.ts";

/**
 * The cells look up their label by column, so a new column without a key here fails the type
 * check.
 */
export const LABEL_KEYS = {
  name: "dataTableA11y.name",
  size: "dataTableA11y.size",
  type: "dataTableA11y.type",
  modifiedAt: "dataTableA11y.modifiedTime",
  permissions: "dataTableA11y.permissions",
  owner: "dataTableA11y.ownerGroup",
} as const;

export const TableHeader = memo(function TableHeader() {
  const visibility = useSftpStore((state) => state.columnVisibility);
  return (
    <thead>
      <tr>{COLUMNS.map((column) => visibility[column] && <HeaderCell key={column} column={column} />)}</tr>
    </thead>
  );
});

function HeaderCell({ column }: { column: Column }) {
  const t = useText();
  // Null for a column that is not sorted by: when the sort moves from name to size, just those two
  // cells change.
  const direction = usePanelStore(({ sortField, sortDirection }) => (sortField === column ? sortDirection : null));
  const label = t(LABEL_KEYS[column]);
  const sortByKey = (event: KeyboardEvent) => {
    // Keys pressed on the resizer bubble up to the cell, and the target check keeps them from
    // sorting. Without preventDefault, Space would also scroll.
    if (event.target !== event.currentTarget || (event.key !== "Enter" && event.key !== " ")) return;
    event.preventDefault();
    handleSort(column);
  };
  return (
    <th
      scope="col"
      // Otherwise the width of the column would be a part of its name.
      aria-label={label}
      tabIndex={0}
      className={joinClasses(column === "size" && "file-table__size")}
      aria-sort={direction ? (direction === "asc" ? "ascending" : "descending") : "none"}
      onClick={() => handleSort(column)}
      onKeyDown={sortByKey}
    >
      <span className="file-table__text">
        {label} {direction && (direction === "asc" ? "↑" : "↓")}
      </span>
      <ColumnResizer column={column} label={t("dataTableA11y.resizeColumn", { column: label })} />
    </th>
  );
}

/** The name column's width is in percent, so a pixel of the pointer counts for less. Only its drags have a limit. */
const NAME_LIMITS = { min: 15, max: 80, dragMax: 80, perPixel: 0.3 };
/**
 * In pixels, with the upper bound for the arrow keys alone; a drag may go beyond it.
 */
const PIXEL_LIMITS = { min: 50, max: 1000, dragMax: Number.POSITIVE_INFINITY, perPixel: 1 };

function ColumnResizer({ column, label }: { column: Column; label: string }) {
  const width = useSftpStore((state) => state.columnWidths[column]);
  const drag = useRef<{ x: number; width: number }>(null);
  const { min, max, dragMax, perPixel } = column === "name" ? NAME_LIMITS : PIXEL_LIMITS;

  /** A column can be wider than it was set to. */
  const shownWidth = ({ parentElement }: Element) =>
    column === "name" ? width : ((parentElement as HTMLElement | null)?.offsetWidth ?? width);
  // With the name column at 40, a drag of 100 pixels to the right asks for 40 + 0.3 * 100 = 70;
  // one of 200 pixels asks for 100 and gets 80.
  const resize = (wanted: number, limit: number) => {
    // Read at the time of the event, so that the widths of the other columns are written back as
    // they are now.
    const { columnWidths, setColumnWidths } = useSftpStore.getState();
    const chosen = Math.max(min, Math.min(limit, wanted));
    // Exactly the default would let the column grow into spare room, away from the pointer.
    const kept = column !== "name" && chosen === DEFAULT_COLUMN_WIDTHS[column] ? chosen + 1 : chosen;
    setColumnWidths({ ...columnWidths, [column]: kept });
  };
  const startDrag = (event: PointerEvent) => {
    if (event.button !== 0) return;
    // With the capture, moves keep arriving here when the pointer leaves the narrow handle.
    event.currentTarget.setPointerCapture(event.pointerId);
    // Each move is measured from this start and not from the last step, so a drag that overshoots
    // a limit comes back in line with the pointer.
    drag.current = { x: event.clientX, width: shownWidth(event.currentTarget) };
  };
  const step = (event: KeyboardEvent) => {
    const sign = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!sign) return;
    event.preventDefault();
    event.stopPropagation();
    // At 995 pixels, Shift and the right arrow ask for 1005 and get 1000.
    resize(shownWidth(event.currentTarget) + sign * (event.shiftKey ? 10 : 1), max);
  };

  return (
    <hr
      className="file-table__resizer"
      tabIndex={0}
      aria-orientation="vertical"
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={width}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={step}
      onPointerDown={startDrag}
      onPointerMove={({ clientX }) =>
        drag.current && resize(drag.current.width + perPixel * (clientX - drag.current.x), dragMax)
      }
      onLostPointerCapture={() => {
        // Releasing the button gives up the capture too, so this ends a finished drag as well as a
        // cancelled one.
        drag.current = null;
      }}
    />
  );
}
