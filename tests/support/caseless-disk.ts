import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Scope } from "./ssh-server.ts";

/**
 * Mounts an exFAT disk, as most USB sticks have it: two names that differ in case are one file, and a file has only one
 * name. It belongs to the user with that id.
 */
export function mountCaselessDisk(scope: Scope, userId = 0): string {
  const folder = mkdtempSync(path.join(tmpdir(), "zyravik-caseless-"));
  const [image, disk] = [path.join(folder, "image"), path.join(folder, "disk")];
  mkdirSync(disk);
  execFileSync("truncate", ["-s", "32M", image]);
  execFileSync("mkfs.exfat", [image], { stdio: "ignore" });
  const device = execFileSync("losetup", ["--find", "--show", image], { encoding: "utf8" }).trim();
  const detach = () => execFileSync("losetup", ["--detach", device]);
  try {
    const options = `allow_other,uid=${userId},gid=${userId}`;
    execFileSync("mount.exfat-fuse", ["-o", options, device, disk], { stdio: "pipe" });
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
