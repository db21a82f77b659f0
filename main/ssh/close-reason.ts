import type { SshCloseInfo } from "../../bridge/records/sessions.ts";
import type { MessageOf } from "./session-table.ts";

/** How much of the latest output is searched for the reason. */
export const RECENT_OUTPUT_LENGTH = 4096;

/** What a shell prints when it exits after a time without input. */
const IDLE_TIMEOUT_OUTPUT_PATTERN = /timed out waiting for input:\s*auto-logout/i;

export function classifySshClose(
  recentOutput: string,
  { exitCode, signal, description, transportClosed }: MessageOf<"closed">,
): SshCloseInfo {
  return {
    reason: reasonOf(),
    ...(typeof exitCode === "number" && { exitCode }),
    ...(signal && { signal }),
    ...(description && { description }),
  };

  function reasonOf(): SshCloseInfo["reason"] {
    if (IDLE_TIMEOUT_OUTPUT_PATTERN.test(recentOutput)) return "idle_timeout";
    if (typeof exitCode === "number" || signal) return "remote_exit";
    return transportClosed ? "connection_lost" : "unknown_remote_close";
  }
}
