/*
 * Connects the pages with the monitor: their requests to start, stop and restart go to one set of
 * subscriptions, whose records and problems return to the page of the window concerned. Lost SSH
 * links, pages that are gone and the end of the app are passed on to it as well.
 */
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
      sendData: (windowId, ...payload) => sendToPage(windowId, IPC_CHANNELS.MONITOR_DATA, ...payload),
      sendProblem: (windowId, ...payload) => sendToPage(windowId, IPC_CHANNELS.MONITOR_UNAVAILABLE, ...payload),
    },
  );
  // The window id comes from the context of the call, so a page passes only the session id.
  registerOn(IPC_CHANNELS.MONITOR_START, ({ windowId }, sessionId) => monitors.subscribe(sessionId, windowId));
  registerOn(IPC_CHANNELS.MONITOR_STOP, ({ windowId }, sessionId) => monitors.unsubscribe(sessionId, windowId));
  registerOn(IPC_CHANNELS.MONITOR_RESTART, ({ windowId }, sessionId) => monitors.restart(sessionId, windowId));
  sshManager.on("lost", (sessionId) => monitors.linkLost(sessionId));
  onPageGone((windowId) => monitors.unsubscribePage(windowId));
  stopAtQuit("monitors", () => monitors.stopAll());
}
