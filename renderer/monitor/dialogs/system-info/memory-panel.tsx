/*
 * Draws the memory panel: a usage bar with a line on swap, and below it two parts that open on
 * request, one with detailed figures and one with the processes that use the most memory.
 * Everything depends on `memory`: without it the panel has only its title, even when the other
 * data are there.
 */
import { type ReactNode, useState } from "react";
import { Button } from "../../../kit/button.tsx";
import { formatSize } from "../../../kit/format.ts";
import { Table } from "../../../kit/table.tsx";
import { useText } from "../../../texts/index.ts";
import { Pairs, Panel, Progress, Usage } from "./panel.tsx";
import type { MemoryTop, SystemLiveInfo } from "./parsers.ts";
import { percentOf, type SystemInfoViewState } from "./view-state.ts";

interface MemoryPanelProps {
  memory: SystemInfoViewState["memory"];
  live?: SystemLiveInfo;
  memTop5?: MemoryTop;
  totalMemBytes?: number;
}

/**
 * The details need `live` and the process list needs at least one process, so either part can be
 * missing while the other shows. The total comes separately from the live figures and is 0 while
 * unknown.
 */
export function MemoryPanel({ memory, live, memTop5 = [], totalMemBytes = 0 }: MemoryPanelProps) {
  const t = useText();
  const title = t("systemInfo.memorySection");
  return (
    <Panel isHalf title={title} tone="orange">
      {memory && (
        <>
          <MemoryUsage title={title} {...memory} />
          {live && (
            <Disclosure label={t("systemInfoExt.memoryDetails")}>
              <Pairs
                pairs={[
                  [t("systemInfo.used"), formatSize(live.memUsed)],
                  [t("systemInfo.free"), formatSize(live.memFree)],
                  [t("systemInfo.totalMem"), formatSize(totalMemBytes)],
                  [t("systemInfo.buffers"), formatSize(live.memBuf)],
                  [t("systemInfo.cache"), formatSize(live.memCache)],
                  [t("systemInfo.available"), formatSize(live.memAvail)],
                ]}
              />
            </Disclosure>
          )}
          {memTop5.length > 0 && (
            <Disclosure label={t("systemInfoExt.topProcesses", { count: memTop5.length })}>
              <MemoryTopTable processes={memTop5} totalMemBytes={totalMemBytes} />
            </Disclosure>
          )}
        </>
      )}
    </Panel>
  );
}

/**
 * Leaves out undefined, so MemoryUsage can be drawn only after the check in MemoryPanel.
 */
type MemoryView = NonNullable<SystemInfoViewState["memory"]>;

/**
 * Swap is mentioned only where the server has some, which avoids a meaningless "0/0".
 */
function MemoryUsage({ title, used, total, percent, swapUsed, swapTotal }: MemoryView & { title: string }) {
  const t = useText();
  return (
    <>
      <div>
        <p className="system-info__line">
          <Usage used={used} total={total} pct={percent} />
        </p>
        <Progress label={title} pct={percent} h={8} color="orange" />
      </div>
      <p className="system-info__quiet">
        {t("systemInfoExt.occupied", { percent: percent.toFixed(0) })}
        {swapTotal > 0 && ` · Swap ${formatSize(swapUsed)}/${formatSize(swapTotal)}`}
      </p>
    </>
  );
}

/**
 * Each use keeps its own open state and starts closed. The content is mounted only while open, so
 * closing it drops any state held inside. The arrow is hidden from screen readers, which learn the
 * state from aria-expanded.
 */
function Disclosure({ label, children }: { label: string; children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <div>
      <Button size="compact" className="system-info__toggle" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)}>
        {label} <small aria-hidden="true">{isOpen ? "▲" : "▼"}</small>
      </Button>
      {isOpen && children}
    </div>
  );
}

/**
 * Rows keep the order in which they are given; nothing is sorted here. The last column is the
 * share of the server's whole memory, not of the used part: 1 GiB on a server with 8 GiB shows as
 * 12.5%.
 */
function MemoryTopTable({ processes, totalMemBytes }: { processes: MemoryTop; totalMemBytes: number }) {
  const t = useText();
  return (
    <Table className="monitor-dialog__table">
      <thead>
        <tr>
          <th className="is-number">PID</th>
          <th className="system-info__process">{t("systemInfoExt.process")}</th>
          <th className="is-number">{t("systemInfo.memorySection")}</th>
          <th className="is-number">{t("systemInfoExt.ratio")}</th>
        </tr>
      </thead>
      <tbody>
        {processes.map(({ pid, name, memBytes }) => (
          <tr key={pid}>
            <td className="is-number">{pid}</td>
            <td data-tooltip={name}>{name}</td>
            <td className="is-number">{formatSize(memBytes)}</td>
            <td className="is-number">{percentOf(memBytes, totalMemBytes).toFixed(1)}%</td>
          </tr>
        ))}
      </tbody>
    </Table>
  );
}
