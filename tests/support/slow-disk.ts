import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";

export interface DiskSpeed {
  /** For each look at a file. */
  lookMs: number;
  bytesPerSecond: number;
  flushMs: number;
}

/**
 * A folder that is a disk of its own for the application, as slow as a network drive or an old stick: start it with
 * this `environment`. The test's own process finds the folder quick.
 */
export function createSlowDisk(home: string) {
  const [folder, library, speedFile] = ["slow disk", "slow-disk.so", "slow-disk-speed"].map((name) =>
    path.join(home, name),
  ) as [string, string, string];
  mkdirSync(folder, { recursive: true });
  execFileSync("gcc", ["-shared", "-fPIC", "-o", library, path.join(import.meta.dirname, "slow-disk.c")]);
  const setSpeed = ({ lookMs = 0, bytesPerSecond = 1e12, flushMs = 0 }: Partial<DiskSpeed> = {}) =>
    writeFileSync(speedFile, `${lookMs} ${bytesPerSecond} ${flushMs}\n`);
  setSpeed();
  return {
    folder,
    environment: { LD_PRELOAD: library, SLOW_DISK: folder, SLOW_DISK_SPEED: speedFile },
    setSpeed,
    /** Whatever is asked of it from now on waits until it has a speed again. */
    fallSilent: () => writeFileSync(speedFile, ""),
  };
}
