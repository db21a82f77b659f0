import { connectedSessionInFront, useConnectionStore } from "../state/connection-store.ts";

/**
 * Only the session in front is watched, and none while the window is minimised. The core ends a collector that no
 * window has asked about for a minute.
 */
export function followActiveMonitor(): () => void {
  const { monitor } = window.zyravik;
  let watched: string | undefined;
  const follow = () => {
    const wanted = document.hidden ? undefined : connectedSessionInFront();
    if (wanted === watched) return;
    if (wanted) monitor.start(wanted);
    if (watched) monitor.stop(watched);
    watched = wanted;
  };
  follow();
  const unsubscribe = useConnectionStore.subscribe(follow);
  document.addEventListener("visibilitychange", follow);
  return () => {
    unsubscribe();
    document.removeEventListener("visibilitychange", follow);
  };
}
