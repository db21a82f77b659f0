import { cutAtMarker, indexOfMarker, withoutLeadingLineBreaks } from "../markers.ts";

const MONITOR_FRAME_END_PREFIX = "---MON_END--- ";
const FRAME_HEADER = /^MON2 (\d+) (\d+) (\d+) ([01]) ([01])\b/;
const SECTION_SEPARATOR = /\n---S1---(?=\r?\n|$)/;

export interface MonitorFrameMeta {
  /** Counts from 0 at each start of the loop. */
  seq: number;
  uptimeMs: number;
  /** Time since the previous frame, by the server's clock. */
  dtMs: number;
  /** One of the first two valid frames. */
  warm: boolean;
  /** `dtMs` is long enough for rates to be computed. */
  valid: boolean;
}

export interface MonitorFrame {
  /** From the header up to the trailer. */
  frame: string;
  meta: MonitorFrameMeta;
}

/** Extracts the complete frames from a channel's output. Truncated or corrupt frames are dropped. */
export function extractMonitorFrames(buffer: string): { frames: MonitorFrame[]; rest: string } {
  const frames: MonitorFrame[] = [];
  let rest = buffer;
  for (;;) {
    const trailerStart = indexOfMarker(rest, MONITOR_FRAME_END_PREFIX);
    const seqStart = trailerStart + MONITOR_FRAME_END_PREFIX.length;
    const seqEnd = trailerStart < 0 ? -1 : rest.indexOf("---", seqStart);
    if (seqEnd < 0) return { frames, rest };
    const frame = findFrame(rest.slice(0, trailerStart).trimStart());
    if (frame && String(frame.meta.seq) === rest.slice(seqStart, seqEnd).trim()) frames.push(frame);
    rest = withoutLeadingLineBreaks(rest.slice(seqEnd + "---".length));
  }
}

/** Finds the frame's header, which may follow the output of a login script or the end of a truncated frame. */
function findFrame(text: string): MonitorFrame | undefined {
  const frame = FRAME_HEADER.test(text) ? text : text.slice(text.lastIndexOf("\nMON2 ") + 1);
  const meta = parseMonitorFrameMeta(frame);
  return meta && { frame, meta };
}

function parseMonitorFrameMeta(frame: string): MonitorFrameMeta | undefined {
  const header = FRAME_HEADER.exec(frame);
  if (!header) return undefined;
  const [, seq, uptimeMs, dtMs, warm, valid] = header;
  return { seq: Number(seq), uptimeMs: Number(uptimeMs), dtMs: Number(dtMs), warm: warm === "1", valid: valid === "1" };
}

export type FrameSections = Record<"stat" | "memory" | "network" | "load" | "disk" | "speed", string>;

/** Splits a frame into its sections. The connection summary at the end is ignored. */
export function splitMonitorFrameSections(frame: string): FrameSections | undefined {
  const parts = frame.split(SECTION_SEPARATOR).map(withoutLeadingLineBreaks);
  if (parts.length !== 7) return undefined;
  const [, stat = "", memory = "", network = "", load = "", occasional = ""] = parts;
  const [disk, afterDisk] = cutAtMarker(occasional, "---SPEED---");
  const [speed] = cutAtMarker(afterDisk, "---CONN---");
  return { stat, memory, network, load, disk, speed };
}
