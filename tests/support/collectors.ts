import { readdirSync, readFileSync } from "node:fs";
import type { SshServer } from "./ssh-server.ts";

/** The pids of the frame and process loops that the server's sshd has started. */
export function collectorsOn({ port }: SshServer): string[] {
  const read = (pid: string, file: string) => readFileSync(`/proc/${pid}/${file}`, "utf8");
  return readdirSync("/proc").filter((pid) => {
    try {
      const isLoop = /MON2|zv-proc-collector/.test(read(pid, "cmdline"));
      const leadsSession = isLoop && read(pid, "stat").split(" ")[5] === pid;
      return leadsSession && read(pid, "environ").includes(` 127.0.0.1 ${port}\0`);
    } catch {
      return false; // It is no process, or ended while we were looking.
    }
  });
}
