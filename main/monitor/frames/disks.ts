import type { DiskPartition } from "../../../bridge/records/monitoring.ts";
import { parseDisks } from "../../../bridge/remote-disks.ts";

export const parseDiskOutput = (output: string): DiskPartition[] =>
  parseDisks(output).map((disk) => ({ ...disk, filesystem: disk.device }));
