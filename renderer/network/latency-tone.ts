/**
 * Grades a latency in milliseconds: 100 is still green, 200 still orange.
 */
export type LatencyTone = "green" | "orange" | "red";

export const latencyTone = (latencyMs: number): LatencyTone =>
  latencyMs > 200 ? "red" : latencyMs > 100 ? "orange" : "green";
