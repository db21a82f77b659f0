import type { Terminal } from "@xterm/xterm";

type Cell = [column: number, row: number];

interface RenderService {
  handleSelectionChanged(start: Cell | undefined, end: Cell | undefined, isColumnSelection: boolean): void;
}

/**
 * Whenever text scrolls, the widget draws every row a second time for the sake of the selection: also where nothing is
 * selected, and in hidden terminals, where that takes longer than the output itself. Spares an open terminal this.
 */
export function drawSelectionOnlyIfAny(terminal: Terminal): void {
  // The widget has no option for it, so it goes on by itself should its inside change.
  const service = (terminal as unknown as { _core?: { _renderService?: RenderService } })._core?._renderService;
  const draw = service?.handleSelectionChanged?.bind(service);
  if (!service || !draw) return;
  let wasSelected = false;
  service.handleSelectionChanged = (start, end, isColumnSelection) => {
    const isSelected = Boolean(start && end);
    if (isSelected || wasSelected) draw(start, end, isColumnSelection);
    wasSelected = isSelected;
  };
}

const PROBE_LENGTH = 200;

/**
 * The widget knows the width of its letters only to a 64th of a pixel, so that a wide row ends in half a letter too
 * much. Measures them once more and corrects the space between them.
 */
export function alignColumns(terminal: Terminal): void {
  const rows = terminal.element?.querySelector(".xterm-rows");
  const firstRow = rows?.firstElementChild;
  if (!rows || !firstRow) return; // the graphics adapter draws, letter by letter
  const probe = document.createElement("span");
  probe.className = "letter-probe";
  probe.textContent = "W".repeat(PROBE_LENGTH);
  rows.append(probe);
  const letterWidth = probe.getBoundingClientRect().width / PROBE_LENGTH;
  probe.remove();
  const columnWidth = firstRow.getBoundingClientRect().width / terminal.cols;
  terminal.element?.style.setProperty("--letter-spacing", `${columnWidth - letterWidth}px`);
}
