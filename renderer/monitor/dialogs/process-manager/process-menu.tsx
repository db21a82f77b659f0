import type { ProcessInfo } from "../../../state/process-info.ts";
import { useText } from "../../../texts/index.ts";
import { copyToClipboard } from "../copy-to-clipboard.ts";
import { type MenuPoint, RowMenu } from "../row-menu.tsx";
import type { ProcessRowActions } from "./process-row.tsx";

interface ProcessMenuProps {
  at: MenuPoint;
  process: ProcessInfo;
  actions: ProcessRowActions;
  onClose(): void;
}

export function ProcessMenu({ at, process, actions, onClose }: ProcessMenuProps) {
  const t = useText();
  const copies = (text: string, field: string) => () =>
    copyToClipboard(text, { copied: t("processManager.copied", { field }), failed: t("processManager.copyFailed") });
  return (
    <RowMenu
      at={at}
      onChosen={onClose}
      onDismiss={() => {
        onClose();
        actions.clearMark();
      }}
      groups={[
        [{ text: t("processManager.viewDetails"), run: () => actions.openDetail(process) }],
        [
          { text: t("processManager.copyPid"), run: copies(String(process.pid), "PID") },
          { text: t("processManager.copyProcessName"), run: copies(process.name, t("processManager.processName")) },
          { text: t("processManager.copyCommandLine"), run: copies(process.command, t("processManager.commandLine")) },
          {
            text: t("processManager.copyLocation"),
            run: copies(process.exePath ?? "", t("processManager.location")),
            isDisabled: !process.exePath,
          },
        ],
        [
          { text: t("processManager.terminateTerm"), run: () => actions.handleKill(process, "TERM") },
          { text: t("processManager.forceKill"), run: () => actions.handleKill(process, "KILL"), isDangerous: true },
        ],
      ]}
    />
  );
}
