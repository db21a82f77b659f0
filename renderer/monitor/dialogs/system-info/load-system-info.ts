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
  parseLiveNumbers,
  parseMemoryTop,
  parsePartitions,
  parseStaticInfo,
  type SystemLiveInfo,
  type SystemStaticInfo,
} from "./parsers.ts";

type Section = "static" | "live" | "disk" | "memTop";

export interface SystemInfo {
  facts?: SystemStaticInfo;
  live?: SystemLiveInfo;
  failedSections: readonly Section[];
}

/** Reports the facts as soon as they are there, and then the rest. A section that fails does not stop the others. */
export async function fetchAll(
  sessionId: string,
  signal: AbortSignal,
  report: (loaded: Partial<SystemInfo>) => void,
): Promise<void> {
  const failed = new Set<Section>();
  async function run(section: Section, command: string): Promise<string> {
    if (signal.aborted) return "";
    try {
      return (await runRemoteScript(sessionId, command)).trim();
    } catch (error) {
      logFailure("system information", error);
      failed.add(section);
      return "";
    }
  }

  const staticOutput = await run("static", STATIC_COMMAND);
  if (signal.aborted) return;
  report({ facts: parseStaticInfo(staticOutput) });

  const liveOutput = await run("live", LIVE_COMMAND);
  const diskOutput = (await run("disk", DISK_COMMAND)) || (await run("disk", PORTABLE_DISK_COMMAND));
  let memTop5 = parseMemoryTop(await run("memTop", MEMORY_TOP_COMMAND));
  if (memTop5.length === 0) memTop5 = parseMemoryTop(await run("memTop", PORTABLE_MEMORY_TOP_COMMAND));
  if (signal.aborted) return;

  if (!staticOutput) failed.add("static");
  if (!liveOutput) failed.add("live");
  if (!diskOutput) failed.add("disk");
  report({
    live: { ...parseLiveNumbers(liveOutput), parts: parsePartitions(diskOutput), memTop5 },
    failedSections: [...failed],
  });
}
