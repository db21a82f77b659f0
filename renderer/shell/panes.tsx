import { Activity } from "lucide-react";
import type { ComponentType } from "react";
import { SftpPanel } from "../files/sftp-panel.tsx";
import { ContentState } from "../kit/content-state.tsx";
import { QuickCmdPanel } from "../quick-commands/quick-cmd-panel.tsx";
import type { SendMode } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import type { PlainTextKey } from "../texts/keys.ts";
import { TerminalView } from "./terminal-view.tsx";

/** What stands in each pane of the workbench. A subsystem puts its view here in place of the one that waits for it. */
export const PANES: {
  sidebar: ComponentType;
  /** Always shows the tabs, and the terminals below them only while `terminalVisible` is on. */
  terminal: ComponentType<{ terminalVisible: boolean }>;
  files: ComponentType;
  quickCommands: ComponentType<{ sendMode: SendMode }>;
} = {
  sidebar: () => <ComingLater icon={Activity} name="appMenu.monitorPanel" />,
  terminal: TerminalView,
  files: SftpPanel,
  quickCommands: QuickCmdPanel,
};

function ComingLater({ icon, name }: { icon: ComponentType<{ "aria-hidden"?: "true" }>; name: PlainTextKey }) {
  const t = useText();
  return <ContentState icon={icon} title={t(name)} detail={t("app.comingLater")} />;
}
