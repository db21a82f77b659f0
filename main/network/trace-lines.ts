import { isIP } from "node:net";
import type { TraceHop } from "../../bridge/records/monitoring.ts";

/** Parses the hop on a line of traceroute or tracert output. Gives null for heading lines. */
export function parseTraceLine(line: string): TraceHop | null {
  const [, hop, rest] = /^\s*(\d+)\s+(\S.*)$/.exec(line.replaceAll("\r", "")) ?? [];
  if (!hop || !rest) return null;
  const address = extractTraceAddress(rest);
  return { hop: Number(hop), host: address, ip: address, latencies: rest.split(/\s{2,}/).flatMap(latencyOf) };
}

/** tracepath prints a colon after the hop number. Its line "1?:" describes this computer, and is not a hop. */
export const parseTracepathLine = (line: string): TraceHop | null => parseTraceLine(line.replace(/^(\s*\d+):/, "$1"));

function extractTraceAddress(text: string): string {
  const candidates = text.match(/[\da-f:.]+(?:%[\w.-]+)?/gi) ?? [];
  return candidates.find((candidate) => isIP(candidate.replace(/%.*/, ""))) ?? "*";
}

function latencyOf(column: string): number[] {
  const text = column.trim();
  if (text === "*") return [-1];
  const below = /^<(\d+)/.exec(text)?.[1];
  if (below) return [Number(below) / 2];
  const milliseconds = Number(/^([\d.]+)\s*(?:ms|毫秒)/i.exec(text)?.[1]);
  return Number.isFinite(milliseconds) ? [milliseconds] : [];
}
