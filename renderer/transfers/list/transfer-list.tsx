import { useState } from "react";
import { useVirtualList } from "../../kit/virtual-list.ts";
import type { TransferRecord } from "../../state/transfer-record.ts";
import { TransferRow } from "./transfer-row.tsx";

const ITEM_HEIGHT = 36;
const OVERSCAN = 20;
const MAX_HEIGHT = 10 * ITEM_HEIGHT;

export function TransferList({ rows }: { rows: readonly TransferRecord[] }) {
  const [scrollTop, setScrollTop] = useState(0);
  // The list shrinks under the user while its transfers end.
  const offset = Math.min(scrollTop, Math.max(0, rows.length * ITEM_HEIGHT - MAX_HEIGHT));
  const { startIndex, endIndex, offsetTop, totalSize } = useVirtualList(
    rows.length,
    ITEM_HEIGHT,
    MAX_HEIGHT,
    offset,
    OVERSCAN,
  );
  return (
    <div
      className="transfer-list"
      style={{ maxHeight: MAX_HEIGHT }}
      onScroll={(event) => setScrollTop(event.currentTarget.scrollTop)}
    >
      <ul style={{ height: totalSize, paddingTop: offsetTop }}>
        {rows.slice(startIndex, endIndex).map((row) => (
          <TransferRow key={row.id} row={row} />
        ))}
      </ul>
    </div>
  );
}
