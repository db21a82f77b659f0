import { readFileSync } from "node:fs";

/** Whether a process with this id runs and may be signalled by this user. */
export function isProcessAlive(processId: number): boolean {
  if (!Number.isInteger(processId) || processId <= 0) return false; // these would address groups of processes
  try {
    return process.kill(processId, 0) && !isZombie(processId);
  } catch {
    return false;
  }
}

/** A process that has ended keeps its id until its parent reads the exit code, which some launchers never do. */
function isZombie(processId: number): boolean {
  return process.platform === "linux" && /^State:\s+Z/m.test(readFileSync(`/proc/${processId}/status`, "utf8"));
}
