import { type PointerEvent, useState } from "react";
import type { ProcessInfo } from "../../../state/process-info.ts";

/**
 * While the pointer is on the kill buttons the rows keep their places, so that a click reaches the process it was aimed
 * at; their figures go on changing. A change of `viewKey`, for instance by a new filter, sorts them again.
 */
export function useHeldOrder(rows: readonly ProcessInfo[], viewKey: string) {
  const [held, setHeld] = useState<{ rows: readonly ProcessInfo[]; viewKey: string }>();
  const heldRows = held?.viewKey === viewKey ? held.rows : undefined;
  const listed = new Map(rows.map((row) => [row.pid, row]));
  return {
    shownRows: heldRows?.map((row) => listed.get(row.pid) ?? row) ?? rows,
    hasLeft: (pid: number) => !listed.has(pid),
    pointerHandlers: {
      onPointerOver({ target }: PointerEvent) {
        if (!(target as Element).closest(".process-manager__actions")) setHeld(undefined);
        else if (!heldRows) setHeld({ rows, viewKey });
      },
      onPointerLeave: () => setHeld(undefined),
    },
  };
}
