import { readFileSync } from "node:fs";

/** When a process of this machine started, as the kernel counts it. */
export const startTicksOf = (pid: number | string): number =>
  Number(readFileSync(`/proc/${pid}/stat`, "utf8").split(") ").at(-1)?.split(" ")[19]);
