import type { ComponentType } from "react";
import { SftpPanel } from "../files/sftp-panel.tsx";
import { Sidebar } from "../monitor/panel/sidebar.tsx";
import { QuickCmdPanel } from "../quick-commands/quick-cmd-panel.tsx";
import type { SendMode } from "../state/workbench-store.ts";
import { TerminalView } from "./terminal-view.tsx";

/** What stands in each pane of the workbench. */
export const PANES: {
  sidebar: ComponentType;
  /** Always shows the tabs, and the terminals below them only while `terminalVisible` is on. */
  terminal: ComponentType<{ terminalVisible: boolean }>;
  files: ComponentType;
  quickCommands: ComponentType<{ sendMode: SendMode }>;
} = {
  sidebar: Sidebar,
  terminal: TerminalView,
  files: SftpPanel,
  quickCommands: QuickCmdPanel,
};
