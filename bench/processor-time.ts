import { readdirSync, readFileSync } from "node:fs";

/** What a process has used so far, together with its children that have ended. */
export function ownProcessorSeconds(pid: number): number {
  const fields = read(`/proc/${pid}/stat`).split(") ").at(-1)?.split(" ") ?? [];
  return fields.slice(11, 15).reduce((sum, ticks) => sum + Number(ticks), 0) / 100;
}

/** What a program and all that it started have used so far. */
export function processorSeconds(pid: number): number {
  return childrenOf(pid).reduce((sum, child) => sum + processorSeconds(child), ownProcessorSeconds(pid));
}

function childrenOf(pid: number): number[] {
  const threads = unlessEnded(() => readdirSync(`/proc/${pid}/task`), []);
  return threads.flatMap((thread) =>
    read(`/proc/${pid}/task/${thread}/children`).split(" ").filter(Boolean).map(Number),
  );
}

const read = (file: string): string => unlessEnded(() => readFileSync(file, "utf8"), "");

function unlessEnded<Result>(look: () => Result, nothing: Result): Result {
  try {
    return look();
  } catch {
    return nothing; // The process ended while we were looking, and its parent has its time now.
  }
}
