import { spawn } from "node:child_process";
import { once } from "node:events";
import type { Socket } from "node:net";
import { isValidHostInput, normalizeHostInput } from "../../bridge/hosts.ts";
import type { LocalPingResult } from "../../bridge/records/monitoring.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { localPing, NO_REPLY, parsePingOutput, pingCommand } from "./local-ping.ts";
import { readableEnvironment } from "./local-programs.ts";

/** Runs its arguments once for each line that it reads. It ends with the core, which closes its input. */
const PING_LOOP = 'while read -r _; do "$@"; printf "\\0"; done';
const IDLE_END_MS = 15_000;

/** Those that wait for the next ping, by their command. */
const idleShells = new Map<string, PingShell>();

/**
 * Like `localPing`, for a host that is pinged all the time. A small shell stays and starts the program: to start it
 * from the core, the system would copy the page tables of all the core's memory, which takes long and holds up each
 * session.
 */
export async function repeatedPing(host: string, timeoutMs = 3000): Promise<LocalPingResult> {
  if (process.platform === "win32" || !isValidHostInput(host)) return localPing(host, timeoutMs);
  const { program, args, killAfterMs } = pingCommand(normalizeHostInput(host), timeoutMs);
  const command = [program, ...args];
  const key = command.join(" ");
  const shell = idleShells.get(key) ?? new PingShell(command);
  idleShells.delete(key);
  try {
    const output = await shell.run(killAfterMs);
    idleShells.get(key)?.end();
    idleShells.set(key, shell);
    shell.endLater(() => idleShells.delete(key));
    return parsePingOutput(output);
  } catch (error) {
    debugLog("ping", `no reply from ${host}: ${messageOf(error)}`);
    shell.end();
    return NO_REPLY;
  }
}

class PingShell {
  readonly #input: Socket;
  readonly #output: Socket;
  #endTimer: NodeJS.Timeout | undefined;

  constructor(command: string[]) {
    const shell = spawn("sh", ["-c", PING_LOOP, "sh", ...command], {
      env: readableEnvironment(),
      stdio: ["pipe", "pipe", "ignore"],
    });
    this.#input = shell.stdin as Socket;
    this.#output = shell.stdout as Socket;
    this.#output.setEncoding("utf8");
    for (const part of [shell, this.#input, this.#output]) {
      part.on("error", (error) => debugLog("ping", messageOf(error))); // The ping then runs into its timeout.
      part.unref();
    }
  }

  async run(timeoutMs: number): Promise<string> {
    clearTimeout(this.#endTimer);
    const signal = AbortSignal.timeout(timeoutMs);
    this.#input.write("\n");
    let text = "";
    while (!text.endsWith("\0")) {
      await once(this.#output, "readable", { signal });
      text += this.#output.read() ?? "";
    }
    return text;
  }

  endLater(onEnd: () => void): void {
    this.#endTimer = setTimeout(() => {
      onEnd();
      this.end();
    }, IDLE_END_MS).unref();
  }

  end(): void {
    clearTimeout(this.#endTimer);
    this.#input.end();
    this.#output.destroy();
  }
}
