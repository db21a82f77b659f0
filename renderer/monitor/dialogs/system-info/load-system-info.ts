import { parseDisks, type RemoteDisk } from "../../../../bridge/remote-disks.ts";
import { errorMessage } from "../../../state/error-message.ts";
import { logFailure } from "../../../state/page-log.ts";
import { runRemoteScript } from "../remote-script.ts";
import {
  DISK_COMMAND,
  LIVE_COMMAND,
  MEMORY_TOP_COMMAND,
  PORTABLE_DISK_COMMAND,
  PORTABLE_MEMORY_TOP_COMMAND,
  STATIC_COMMAND,
} from "./commands.ts";
import {
  type MemoryTop,
  parseLiveNumbers,
  parseMemoryTop,
  parseStaticInfo,
  type SystemLiveInfo,
  type SystemStaticInfo,
} from "./parsers.ts";

const SECTIONS = ["static", "live", "disk", "memTop"] as const;
type Section = (typeof SECTIONS)[number];

export interface SystemInfo {
  facts?: SystemStaticInfo;
  live?: SystemLiveInfo;
  disks?: readonly RemoteDisk[];
  memTop5?: MemoryTop;
  /** When all but the facts was loaded. */
  updatedAt?: number;
  failedSections: readonly Section[];
  /** Why commands have failed, each reason once. A section may also fail without one, by printing nothing. */
  reasons: readonly string[];
}

/**
 * Reports the facts as soon as they are there, and then the rest. A section that fails does not stop the others. All
 * are asked for at once, because an account's start-up file may take seconds for each command.
 */
export async function fetchAll(
  sessionId: string,
  signal: AbortSignal,
  report: (loaded: Partial<SystemInfo>) => void,
): Promise<void> {
  const failed = new Set<Section>();
  const reasons = new Set<string>();
  async function run(section: Section, command: string): Promise<string> {
    if (signal.aborted) return "";
    try {
      return (await runRemoteScript(sessionId, command)).trim();
    } catch (error) {
      logFailure("system-info", error);
      failed.add(section);
      reasons.add(errorMessage(error));
      return "";
    }
  }

  async function loadFacts(): Promise<string> {
    const output = await run("static", STATIC_COMMAND);
    if (!signal.aborted) report({ facts: parseStaticInfo(output) });
    return output;
  }

  async function loadMemoryTop() {
    const processes = parseMemoryTop(await run("memTop", MEMORY_TOP_COMMAND));
    return processes.length > 0 ? processes : parseMemoryTop(await run("memTop", PORTABLE_MEMORY_TOP_COMMAND));
  }

  const [staticOutput, liveOutput, diskOutput, memTop5] = await Promise.all([
    loadFacts(),
    run("live", LIVE_COMMAND),
    run("disk", DISK_COMMAND).then((output) => output || run("disk", PORTABLE_DISK_COMMAND)),
    loadMemoryTop(),
  ]);
  if (signal.aborted) return;

  if (!staticOutput) failed.add("static");
  if (!liveOutput) failed.add("live");
  if (!diskOutput) failed.add("disk");
  report({
    live: liveOutput ? parseLiveNumbers(liveOutput) : undefined, // without it, all would be 0
    disks: parseDisks(diskOutput),
    memTop5,
    updatedAt: Date.now(),
    failedSections: SECTIONS.filter((section) => failed.has(section)),
    reasons: [...reasons],
  });
}
