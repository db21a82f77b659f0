import { type ComponentProps, type CSSProperties, type KeyboardEvent, type ReactNode, useRef } from "react";
import { Table } from "../../kit/table.tsx";
import { useRowsInView } from "../../kit/use-rows-in-view.ts";
import type { SortOrder } from "./sort-order.ts";
import "./dialogs.css";

const OVERSCAN_ROWS = 20;
const SORT_ARROWS = { ascending: " ↑", descending: " ↓" };

export interface Column<Field extends string> {
  header: string;
  widthPx: number;
  /** Takes a share of the room that is left beside all columns. */
  grows?: boolean;
  sortsBy?: Field;
  isNumber?: boolean;
}

interface SortProps<Field extends string> {
  order: SortOrder<Field>;
  onSort(field: Field): void;
}

interface WindowedTableProps<Row, Field extends string> extends SortProps<Field>, ComponentProps<"table"> {
  columns: readonly Column<Field>[];
  rows: readonly Row[];
  rowHeightPx: number;
  renderRow(row: Row, index: number): ReactNode;
  /** Shown while there are no rows. */
  placeholder: ReactNode;
}

/** A sortable table that draws only the rows in and near view. */
export function WindowedTable<Row, Field extends string>(props: WindowedTableProps<Row, Field>) {
  const { columns, rows, rowHeightPx, renderRow, placeholder, order, onSort, ...attributes } = props;
  const area = useRef<HTMLDivElement>(null);
  const { first, end, padding } = useRowsInView(area, rows.length, rowHeightPx, OVERSCAN_ROWS);
  const minWidth = columns.reduce((sum, { widthPx }) => sum + widthPx, 0);
  const spacer = (height: number) =>
    height > 0 && (
      <tbody aria-hidden="true">
        <tr>
          <td colSpan={columns.length} style={{ height }} />
        </tr>
      </tbody>
    );

  return (
    <div ref={area} className="windowed-table" style={{ "--row-height": `${rowHeightPx}px` } as CSSProperties}>
      <Table {...attributes} className="monitor-dialog__table" style={{ minWidth }} onKeyDown={focusNeighbourRow}>
        <thead>
          <tr>
            {columns.map((column) => (
              <Header key={column.sortsBy ?? column.header} column={column} order={order} onSort={onSort} />
            ))}
          </tr>
        </thead>
        {spacer(padding.paddingTop)}
        <tbody className="windowed-table__rows">
          {rows.slice(first, end).map((row, place) => renderRow(row, first + place))}
          {rows.length === 0 && (
            <tr>
              <td colSpan={columns.length}>{placeholder}</td>
            </tr>
          )}
        </tbody>
        {spacer(padding.paddingBottom)}
      </Table>
    </div>
  );
}

function Header<Field extends string>({ column, order, onSort }: SortProps<Field> & { column: Column<Field> }) {
  const { header, widthPx, grows, sortsBy, isNumber } = column;
  const direction = sortsBy === order.field ? order.direction : undefined;
  return (
    <th
      scope="col"
      className={isNumber ? "is-number" : undefined}
      style={{ width: grows ? undefined : widthPx }}
      aria-sort={sortsBy && (direction ?? "none")}
    >
      {sortsBy ? (
        <button type="button" onClick={() => onSort(sortsBy)}>
          {header}
          {direction && SORT_ARROWS[direction]}
        </button>
      ) : (
        header
      )}
    </th>
  );
}

function focusNeighbourRow(event: KeyboardEvent): void {
  const row = event.target;
  if (!(row instanceof HTMLTableRowElement) || (event.key !== "ArrowDown" && event.key !== "ArrowUp")) return;
  event.preventDefault();
  const neighbour = event.key === "ArrowDown" ? row.nextElementSibling : row.previousElementSibling;
  if (!(neighbour instanceof HTMLElement)) return;
  neighbour.focus({ preventScroll: true });
  neighbour.scrollIntoView({ block: "nearest" });
}
