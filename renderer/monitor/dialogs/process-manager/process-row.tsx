import { memo } from "react";
import { shallow } from "zustand/shallow";
import { Button } from "../../../kit/button.tsx";
import { joinClasses } from "../../../kit/join-classes.ts";
import type { ProcessInfo } from "../../../state/process-info.ts";
import { useText } from "../../../texts/index.ts";
import { cpuPercentToThreads } from "../../cpu-figures.ts";
import { ShareCell } from "../controls.tsx";
import type { KillSignal } from "../kill-process.ts";
import { type MenuPoint, menuRowAttributes } from "../row-menu.tsx";
import { formatMemory, shortPath } from "./process-rows.ts";

const STATUS_I18N_SUFFIX: Partial<Record<string, "Running" | "Sleeping" | "Zombie" | "Stopped">> = {
  R: "Running",
  S: "Sleeping",
  D: "Sleeping",
  I: "Sleeping",
  W: "Sleeping",
  P: "Sleeping",
  Z: "Zombie",
  X: "Zombie",
  T: "Stopped",
};

export interface ProcessRowActions {
  clearMark(): void;
  openMenu(process: ProcessInfo, at: MenuPoint): void;
  openDetail(process: ProcessInfo): void;
  handleKill(process: ProcessInfo, signal: KillSignal): void;
}

interface ProcessRowProps {
  process: ProcessInfo;
  isMarked: boolean;
  /** It is no longer listed, and only keeps the rows below it from moving. */
  hasLeft: boolean;
  actions: ProcessRowActions;
}

export const ProcessRow = memo(function ProcessRow({ process, isMarked, hasLeft, actions }: ProcessRowProps) {
  const t = useText();
  const { pid, name, user, status, command, exePath } = process;
  const suffix = STATUS_I18N_SUFFIX[status.charAt(0)];
  const openDetail = () => actions.openDetail(process);
  return (
    <tr
      {...menuRowAttributes((at) => actions.openMenu(process, at), openDetail)}
      className={joinClasses(isMarked && "is-selected", hasLeft && "has-left")}
      aria-label={t("dataTableA11y.processRow", { name, pid })}
      onClick={actions.clearMark}
      onDoubleClick={openDetail}
    >
      <td className="is-number process-manager__pid">{pid}</td>
      <td data-tooltip={user}>{user}</td>
      <ShareCell tone="orange" percent={process.memory}>
        {formatMemory(process.rss)}
      </ShareCell>
      <ShareCell tone="green" percent={process.cpu}>
        {cpuPercentToThreads(process.cpu)}
      </ShareCell>
      <td className="process-manager__status">
        {status} {suffix && t(`processManager.status${suffix}`)}
      </td>
      <td data-tooltip={command}>{command}</td>
      <td className="process-manager__location" data-tooltip={exePath || "-"}>
        <bdi dir="ltr">{shortPath(exePath)}</bdi>
      </td>
      <td className="process-manager__actions" onDoubleClick={(event) => event.stopPropagation()}>
        <div>
          <Button
            size="compact"
            variant="secondary"
            disabled={hasLeft}
            data-tooltip={t("processManager.killTooltip")}
            onClick={() => actions.handleKill(process, "TERM")}
          >
            {t("processManager.kill")}
          </Button>
          <Button
            size="compact"
            variant="danger"
            disabled={hasLeft}
            data-tooltip={t("processManager.kill9Tooltip")}
            onClick={() => actions.handleKill(process, "KILL")}
          >
            {t("processManager.kill9")}
          </Button>
        </div>
      </td>
    </tr>
  );
}, haveSameContent);

/** Every sample brings new records, though most processes have done nothing. */
function haveSameContent({ process: before, ...oldRest }: ProcessRowProps, { process, ...rest }: ProcessRowProps) {
  return shallow(before, process) && shallow(oldRest, rest);
}
