import { execFileSync, spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Scope } from "./ssh-server.ts";

/** An agent that holds the given key files. Programs find it by `SSH_AUTH_SOCK`, which the caller sets. */
export async function startSshAgent(scope: Scope, keyPaths: string[] = []): Promise<{ socketPath: string }> {
  const directory = mkdtempSync(join(tmpdir(), "zyravik-agent-"));
  const socketPath = join(directory, "agent.sock");
  const agent = spawn("ssh-agent", ["-D", "-a", socketPath], { stdio: ["ignore", "pipe", "ignore"] });
  scope.after(() => {
    agent.kill();
    rmSync(directory, { recursive: true, force: true });
  });
  await new Promise((resolve, reject) => {
    agent.once("error", reject);
    agent.stdout.once("data", resolve); // It names its socket once it listens.
  });
  const environment = { ...process.env, SSH_AUTH_SOCK: socketPath };
  for (const path of keyPaths) execFileSync("ssh-add", ["-q", path], { env: environment });
  return { socketPath };
}
