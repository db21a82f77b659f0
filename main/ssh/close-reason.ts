import type { SshCloseInfo } from "../../bridge/records/sessions.ts";
import type { MessageOf } from "./session-table.ts";

/** How much of the latest output is searched for the reason. */
export const RECENT_OUTPUT_LENGTH = 4096;

/**
 * What a shell prints when it exits after a time without input. If it ran inside another one, the prompt of that one
 * follows.
 */
const IDLE_TIMEOUT_OUTPUT_PATTERN = /timed out waiting for input:\s*auto-logout\s*$/i;
// biome-ignore lint/suspicious/noControlCharactersInRegex: escape sequences consist of them
const CONTROL_SEQUENCE = /\x1b(?:\[[ -?]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-~])|[\x00-\x08]/g;

export const withoutControlSequences = (output: string): string => output.replace(CONTROL_SEQUENCE, "");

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
    // A shell's logout script may clear the screen or the window's title.
    if (IDLE_TIMEOUT_OUTPUT_PATTERN.test(withoutControlSequences(recentOutput))) return "idle_timeout";
    if (typeof exitCode === "number" || signal) return "remote_exit";
    return transportClosed ? "connection_lost" : "unknown_remote_close";
  }
}
