import type { ComponentType } from "react";
import type { DialogId } from "../state/dialogs.ts";
import type { DialogProps } from "../state/open-dialog.ts";

/**
 * Where each large dialog lives. It is loaded when it is needed, and takes what it opens with from the app store. A
 * dialog is added here, and nowhere else in the shell.
 */
export const DIALOGS: Record<DialogId, () => Promise<ComponentType<DialogProps>>> = {
  connection: () => import("../connections/editor/connection-dialog.tsx").then((module) => module.ConnectionDialog),
  "connection-manager": () =>
    import("../connections/manager/connection-manager-dialog.tsx").then((module) => module.ConnectionManagerDialog),
  settings: () => import("../settings/settings-dialog.tsx").then((module) => module.SettingsDialog),
  "settings-terminal": () => import("../settings/settings-dialog.tsx").then((module) => module.TerminalSettingsDialog),
  tunnels: () => import("../tunnels/tunnel-manager.tsx").then((module) => module.TunnelManager),
  "process-manager": () =>
    import("../monitor/dialogs/process-manager/process-manager.tsx").then((module) => module.ProcessManager),
  "system-info": () =>
    import("../monitor/dialogs/system-info/system-info-dialog.tsx").then((module) => module.SystemInfoDialog),
  "network-monitor": () =>
    import("../monitor/dialogs/network-monitor/network-monitor-dialog.tsx").then(
      (module) => module.NetworkMonitorDialog,
    ),
  "ping-monitor": () => import("../network/ping/ping-monitor-dialog.tsx").then((module) => module.PingMonitorDialog),
  "ip-detail": () => import("../network/ip-detail/ip-detail-dialog.tsx").then((module) => module.IpDetailDialog),
  about: () => import("../updates/about-dialog.tsx").then((module) => module.AboutDialog),
  suggestion: () => import("../updates/feedback-dialog.tsx").then((module) => module.SubmitSuggestionDialog),
};
