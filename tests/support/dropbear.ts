import { execFileSync, spawn } from "node:child_process";
import { connect } from "node:net";
import { join } from "node:path";
import { freePort, type SshServer } from "./ssh-server.ts";
import { waitUntil } from "./wait.ts";

/**
 * Has Dropbear answer in place of OpenSSH, as it does on many routers and NAS boxes, with the same accounts, files and
 * host key. It ends with the test's process.
 */
export async function answerWithDropbear(server: SshServer): Promise<void> {
  const port = await freePort();
  const key = join(server.directory, "dropbear-key");
  const openSshKey = join(server.directory, "host-key-ed25519");
  execFileSync("/usr/lib/dropbear/dropbearconvert", ["openssh", "dropbear", openSshKey, key], { stdio: "ignore" });
  const dropbear = ["/usr/sbin/dropbear", "-F", "-r", key, "-p", `${server.host}:${port}`];
  const inside = ["nsenter", "--target", `${server.pid}`, "--mount", ...dropbear];
  spawn("setpriv", ["--pdeathsig", "KILL", ...inside], { stdio: "ignore" }).unref();
  const answers = () =>
    new Promise((resolve) => {
      const socket = connect(port, server.host);
      socket.once("error", () => resolve(false));
      socket.once("data", () => resolve(socket.destroy()));
    });
  await waitUntil(answers);
  server.port = port;
}
