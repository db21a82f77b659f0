import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerOn } from "../ipc/frame.ts";
import { onPageGone, sendToPage } from "../ipc/pages.ts";
import { repeatedPing } from "../network/repeated-ping.ts";
import { sshManager } from "../ssh/manager.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { isAnyWindowMoving } from "../windows/window-movement.ts";
import { MonitorSubscriptions } from "./subscriptions.ts";

export function registerMonitorIpcHandlers(): void {
  const monitors = new MonitorSubscriptions(
    { ssh: sshManager, isWindowMoving: isAnyWindowMoving, ping: repeatedPing },
    {
      sendData: (pageId, ...payload) => sendToPage(pageId, IPC_CHANNELS.MONITOR_DATA, ...payload),
      sendProblem: (pageId, ...payload) => sendToPage(pageId, IPC_CHANNELS.MONITOR_UNAVAILABLE, ...payload),
    },
  );
  registerOn(IPC_CHANNELS.MONITOR_START, ({ pageId }, sessionId) => monitors.subscribe(sessionId, pageId));
  registerOn(IPC_CHANNELS.MONITOR_STOP, ({ pageId }, sessionId) => monitors.unsubscribe(sessionId, pageId));
  registerOn(IPC_CHANNELS.MONITOR_RESTART, ({ pageId }, sessionId) => monitors.restart(sessionId, pageId));
  sshManager.on("lost", (sessionId) => monitors.linkLost(sessionId));
  onPageGone((pageId) => monitors.unsubscribePage(pageId));
  stopAtQuit("monitors", () => monitors.stopAll());
}
