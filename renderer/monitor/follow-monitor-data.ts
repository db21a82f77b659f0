import type { MonitorUnavailableReason } from "../../bridge/records/monitoring.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { notify } from "../state/notify.ts";
import { onLinkLost, onSessionReleased } from "../state/session-lifecycle.ts";
import { hasText, t } from "../texts/index.ts";
import { MonitorDataPipeline } from "./data-pipeline.ts";
import { useMonitorStore } from "./monitor-store.ts";
import { markWindowMoving } from "./window-moving.ts";

/** Fills the monitor store from the core's events. The function returned ends that. */
export function followMonitorData(): () => void {
  const { monitor, system } = window.zyravik;
  const store = useMonitorStore.getState();
  let connectedIds = connectedSessionIds();
  let pipeline = new MonitorDataPipeline(connectedIds);

  const followVisibility = () => pipeline.setHidden(document.hidden);
  const followConnections = () => {
    const current = connectedSessionIds();
    if (current.join() === connectedIds.join()) return;
    connectedIds = current;
    pipeline.end();
    pipeline = new MonitorDataPipeline(connectedIds);
    followVisibility();
  };
  const forget = (sessionId: string) => {
    pipeline.forget(sessionId);
    store.clearMonitorData(sessionId);
  };
  followVisibility();
  document.addEventListener("visibilitychange", followVisibility);

  const unsubscribes = [
    useConnectionStore.subscribe(followConnections),
    monitor.onData((sessionId, data) => {
      if (isInThisWindow(sessionId)) pipeline.receive(sessionId, data);
    }),
    monitor.onUnavailable((sessionId, reason) => {
      if (!isInThisWindow(sessionId)) return;
      pipeline.flush(); // Figures from before the problem must not clear it.
      showProblem(sessionId, reason);
    }),
    system.onWindowMoveState((isMoving) => {
      markWindowMoving(isMoving);
      if (!isMoving) store.markWindowMoveEnd();
      pipeline.setMoving(isMoving);
    }),
    // The figures are kept during a retry, but not after the session's end: at its next start old figures would look as
    // if the collector had failed.
    onLinkLost((sessionId, status) =>
      status === "disconnected" ? forget(sessionId) : store.dropProcessList(sessionId),
    ),
    onSessionReleased(forget),
  ];
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe();
    document.removeEventListener("visibilitychange", followVisibility);
    pipeline.end();
    markWindowMoving(false);
  };
}

/** Events that arrive after the tab has closed would leave data that nothing clears. */
const isInThisWindow = (sessionId: string): boolean => useConnectionStore.getState().sessions.has(sessionId);

function connectedSessionIds(): string[] {
  const sessions = [...useConnectionStore.getState().sessions.values()];
  return sessions.filter(({ status }) => status === "connected").map(({ id }) => id);
}

function showProblem(sessionId: string, reason: MonitorUnavailableReason): void {
  const { channelProblem, setChannelProblem } = useMonitorStore.getState();
  const known = channelProblem.get(sessionId);
  if (known === reason) return; // The core tries again whenever the user comes back to the tab.
  // The user already knows why there are no figures. These reports would name a different cause.
  const runsNothing = known === "remote-shell-unsupported";
  if (runsNothing && (reason === "shell-closed" || reason === "no-valid-frames")) return;
  setChannelProblem(sessionId, reason);
  if (reason === "process-open-failed") return; // That is how the server is set up. The list's own place says it.
  const key = `monitor.channelUnavailable.${reason}` as const;
  notify("warning", hasText(key) ? t(key) : t("monitor.channelUnavailableFallback"), sessionId);
}
