import type { GpuDevice } from "../../../bridge/records/monitoring.ts";
import { indexOfMarker } from "../markers.ts";

const GPU_BEGIN = "---GPU---";
/** More than any server has. */
const MAX_DEVICES = 128;
const GPU_END = "---GPU_END---";

/** Extracts the complete GPU blocks from a channel's output. `rest` is the text around them. */
export function extractGpuBlocks(buffer: string): { blocks: string[]; rest: string } {
  const blocks: string[] = [];
  const around: string[] = [];
  for (let from = 0; ; ) {
    const begin = indexOfMarker(buffer, GPU_BEGIN, from);
    const end = begin < 0 ? -1 : indexOfMarker(buffer, GPU_END, begin);
    if (end < 0) return { blocks, rest: around.join("") + buffer.slice(from) };
    blocks.push(buffer.slice(begin + GPU_BEGIN.length, end));
    around.push(buffer.slice(from, begin));
    from = end + GPU_END.length;
  }
}

/** One device per UUID, sorted by index. */
export function parseNvidiaSmiCsv(text: string): GpuDevice[] {
  const devices = new Map<string, GpuDevice>();
  for (const line of text.split("\n")) {
    const [indexCell, uuid, name, ...cells] = line.split(",").map((cell) => cell.trim());
    const [utilPercent, memUsedMB = 0, memTotalMB = 0, tempC, powerW, powerLimitW] = cells.map(parseNumeric);
    const index = Number(indexCell);
    if (!Number.isFinite(index) || !uuid || !name || memTotalMB <= 0 || devices.has(uuid)) continue;
    devices.set(uuid, { index, uuid, name, utilPercent, memUsedMB, memTotalMB, tempC, powerW, powerLimitW });
  }
  return [...devices.values()].sort((one, other) => one.index - other.index).slice(0, MAX_DEVICES);
}

/** nvidia-smi prints "[N/A]" for a value that it cannot measure. */
const parseNumeric = (cell: string): number | undefined =>
  cell !== "" && Number.isFinite(Number(cell)) ? Number(cell) : undefined;
