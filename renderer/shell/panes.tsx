import type { ComponentType } from "react";

const Pending = () => null;

/** What stands in each pane of the workbench. A subsystem puts its view here in place of the one that waits for it. */
export const PANES: {
  sidebar: ComponentType;
  /** Always shows the tabs, and the terminals below them only while `terminalVisible` is on. */
  terminal: ComponentType<{ terminalVisible: boolean }>;
  files: ComponentType;
  quickCommands: ComponentType<{ sendMode: "current" | "all" }>;
} = { sidebar: Pending, terminal: Pending, files: Pending, quickCommands: Pending };
