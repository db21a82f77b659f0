import { execFileSync } from "node:child_process";
import { appendFileSync } from "node:fs";
import path from "node:path";
import type { SshServer } from "./ssh-server.ts";

/**
 * Mounts a disk on a server that is like a network disk with a quota: only when a file is closed does it say that there was
 * no room, or with `tellsOnce` only when the first file of that name is. Such a file keeps its length, but not its content.
 * This holds for the commands of new logins.
 */
export function mountFullDisk(server: SshServer, folder: string, quotaBytes: number, tellsOnce = false): void {
  const library = path.join(server.directory, "full-disk.so");
  execFileSync("gcc", ["-shared", "-fPIC", "-o", library, path.join(import.meta.dirname, "full-disk.c")]);
  server.runInside('mkdir -p "$1"; mount -t tmpfs -o mode=777 disk "$1"', folder);
  const disk = `FULL_DISK='${folder}' FULL_DISK_BYTES=${quotaBytes} FULL_DISK_TELLS_ONCE=${tellsOnce ? 1 : ""}`;
  appendFileSync(path.join(server.home, ".bashrc"), `export ${disk} LD_PRELOAD='${library}'\n`);
}
