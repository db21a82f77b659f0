/*
 * Lists the fixed facts about a server as pairs of label and value. Most values are passed on as
 * they are; the core count, memory size and uptime are numbers and become text here.
 */
import { formatSize } from "../../../kit/format.ts";
import { useText } from "../../../texts/index.ts";
import { Pairs, Panel } from "./panel.tsx";
import type { SystemStaticInfo } from "./parsers.ts";
import { fmtUptime } from "./view-state.ts";

/**
 * A core count or memory size of 0 stands for an unknown figure and shows as a dash.
 */
export function FactsPanel({ facts }: { facts: SystemStaticInfo }) {
  const t = useText();
  // The uptime formatter gets its unit names already translated.
  const units = { day: t("systemInfo.day"), hour: t("systemInfo.hour"), minute: t("systemInfo.minute") };
  return (
    <Panel title={t("systemInfo.title")} tone="off">
      <Pairs
        pairs={[
          [t("systemInfo.hostname"), facts.hostname],
          [t("systemInfo.os"), facts.os],
          [t("systemInfo.kernel"), facts.kernel],
          [t("systemInfo.arch"), facts.arch],
          [t("systemInfo.cpuModel"), facts.cpuModel],
          [t("systemInfo.cpuFreq"), facts.cpuFreq],
          [t("systemInfoExt.cpuCache"), facts.cpuCache],
          [t("systemInfo.cpuCores"), String(facts.cpuCores || "-")],
          [t("systemInfo.totalMemory"), facts.totalMemBytes ? formatSize(facts.totalMemBytes) : "-"],
          [t("systemInfo.uptime"), fmtUptime(facts.uptimeSec, units)],
        ]}
      />
    </Panel>
  );
}
