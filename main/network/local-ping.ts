import { type ExecFileException, execFile } from "node:child_process";
import { promisify } from "node:util";
import { kindOf } from "../../bridge/error-kinds.ts";
import { getIpFamily, isValidHostInput, normalizeHostInput } from "../../bridge/hosts.ts";
import type { LocalPingResult } from "../../bridge/records/monitoring.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readableEnvironment } from "./local-programs.ts";

export const NO_REPLY: LocalPingResult = { latency: -1, ttl: 0 };

const MAX_FAILURE_LENGTH = 200;

/** Sends one echo request with the system's own ping. Never fails: the result says what went wrong. */
export async function localPing(host: string, timeoutMs = 3000): Promise<LocalPingResult> {
  if (!isValidHostInput(host)) return NO_REPLY;
  const { program, args, killAfterMs } = pingCommand(normalizeHostInput(host), timeoutMs);
  try {
    const options = { timeout: killAfterMs, windowsHide: true, env: readableEnvironment() };
    const { stdout } = await promisify(execFile)(program, args, options);
    return parsePingOutput(stdout);
  } catch (error) {
    debugLog("ping", `no reply from ${host}: ${messageOf(error)}`);
    if (kindOf(error) === "not-found") return { ...NO_REPLY, missingProgram: program };
    return { ...NO_REPLY, ...failureOf(error as ExecFileException) };
  }
}

/** A ping that was sent ends with the share that was lost, in every language. */
function failureOf({ killed, stdout = "", stderr = "", message }: ExecFileException): { failure?: string } {
  if (killed || /\d% /.test(String(stdout))) return {};
  // Windows writes in a character set of its own.
  if (process.platform === "win32") return { failure: "" };
  const [firstLine = ""] = String(stderr || stdout || message)
    .trim()
    .split("\n", 1);
  return { failure: firstLine.slice(0, MAX_FAILURE_LENGTH) };
}

export function pingCommand(host: string, timeoutMs: number): { program: string; args: string[]; killAfterMs: number } {
  const isIpv6 = getIpFamily(host) === 6;
  const family = isIpv6 ? ["-6"] : [];
  if (process.platform === "win32") {
    const args = [...family, "-n", "1", "-w", `${timeoutMs}`, host];
    return { program: "ping.exe", args, killAfterMs: timeoutMs + 5000 };
  }
  const killAfterMs = timeoutMs + 2000;
  if (process.platform === "darwin") {
    // On macOS, -W is in milliseconds, and IPv6 needs the separate program ping6, which has no timeout option.
    return isIpv6
      ? { program: "ping6", args: ["-c", "1", host], killAfterMs }
      : { program: "ping", args: ["-c", "1", "-W", `${timeoutMs}`, host], killAfterMs };
  }
  return { program: "ping", args: [...family, "-c", "1", "-W", `${Math.ceil(timeoutMs / 1000)}`, host], killAfterMs };
}

export function parsePingOutput(output: string): LocalPingResult {
  // Match only after "=" or "<": the first line contains the host name, and "db1.msk.example" contains "1.ms".
  const latency = Number(/[=<]\s*(\d[\d.]*)\s*ms/i.exec(output)?.[1]);
  const ttl = Number(/(?:ttl|hlim)=(\d+)/i.exec(output)?.[1] ?? 0);
  return { latency: Number.isFinite(latency) ? latency : -1, ttl };
}
