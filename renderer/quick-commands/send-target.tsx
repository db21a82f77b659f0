import { useConfirm } from "../kit/question/use-confirm.tsx";
import { Select } from "../kit/select/select.tsx";
import { useConnectionStore } from "../state/connection-store.ts";
import { countConnected } from "../state/sessions.ts";
import { type SendMode, useWorkbenchStore } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";

/**
 * Where quick commands go. It stands with them, because what is typed into the command bar goes to the active session
 * alone. Sending to every session at once is asked about first.
 */
export function SendTarget() {
  const t = useText();
  const mode = useWorkbenchStore((state) => state.sendMode);
  const count = useConnectionStore(countConnected);
  const { confirm, dialog } = useConfirm();
  const choose = async (sendMode: SendMode) => {
    const isRisky = sendMode === "all" && count > 1;
    const isConfirmed =
      !isRisky ||
      (await confirm({
        title: t("statusBar.sendAllTitle"),
        message: t("statusBar.sendAllMessage", { count }),
        confirmText: t("statusBar.sendAllConfirm"),
        danger: true,
      }));
    if (isConfirmed) useWorkbenchStore.setState({ sendMode });
  };
  return (
    <div className="quick-commands__target">
      {t("statusBar.sendTo")}
      <Select
        density="compact"
        ariaLabel={t("statusBar.sendTarget")}
        value={mode}
        onChange={choose}
        options={[
          { value: "current", label: t("statusBar.sendCurrent") },
          { value: "all", label: t("statusBar.sendAll", { count }) },
        ]}
      />
      {dialog}
    </div>
  );
}
