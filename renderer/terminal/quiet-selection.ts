import type { Terminal } from "@xterm/xterm";

type Cell = [column: number, row: number];

interface RenderService {
  handleSelectionChanged(start: Cell | undefined, end: Cell | undefined, isColumnSelection: boolean): void;
}

/**
 * Whenever its text scrolls, the widget draws all rows a second time for the sake of the selection, even where nothing
 * is selected, and in hidden terminals too. This spares it that; call it once the terminal is open.
 */
export function drawSelectionOnlyIfAny(terminal: Terminal): void {
  // The widget offers no way to this, so it goes on as before should its inside change.
  const service = (terminal as unknown as { _core?: { _renderService?: RenderService } })._core?._renderService;
  const draw = service?.handleSelectionChanged;
  if (!service || !draw) return;
  let wasSelected = false;
  service.handleSelectionChanged = (start, end, isColumnSelection) => {
    const isSelected = Boolean(start && end);
    if (isSelected || wasSelected) draw.call(service, start, end, isColumnSelection);
    wasSelected = isSelected;
  };
}
