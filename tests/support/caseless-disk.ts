import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Scope } from "./ssh-server.ts";

/**
 * Mounts an exFAT disk, as most USB sticks have it: two names that differ in case are one file, and a file has only one
 * name. Everybody may write to it. Servers that are started later have it too.
 */
export function mountCaselessDisk(scope: Scope): string {
  const folder = mkdtempSync(path.join(tmpdir(), "zyravik-caseless-"));
  const [image, disk] = [path.join(folder, "image"), path.join(folder, "disk")];
  mkdirSync(disk);
  chmodSync(folder, 0o755);
  execFileSync("truncate", ["-s", "32M", image]);
  execFileSync("mkfs.exfat", [image], { stdio: "ignore" });
  const device = execFileSync("losetup", ["--find", "--show", image], { encoding: "utf8" }).trim();
  const detach = () => execFileSync("losetup", ["--detach", device]);
  try {
    execFileSync("mount.exfat-fuse", ["-o", "allow_other,umask=0", device, disk], { stdio: "pipe" });
  } catch (error) {
    detach();
    throw error;
  }
  scope.after(() => {
    execFileSync("umount", ["--lazy", disk]);
    detach();
    rmSync(folder, { recursive: true });
  });
  return disk;
}
