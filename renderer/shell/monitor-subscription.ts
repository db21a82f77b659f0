import { connectedSessionInFront, useConnectionStore } from "../state/connection-store.ts";

/** Only the session in front is watched; the core ends a collector that no window has asked about for a minute. */
export function followActiveMonitor(): () => void {
  const { monitor } = window.zyravik;
  let watched: string | undefined;
  const follow = () => {
    const wanted = connectedSessionInFront();
    if (wanted === watched) return;
    if (wanted) monitor.start(wanted);
    if (watched) monitor.stop(watched);
    watched = wanted;
  };
  follow();
  return useConnectionStore.subscribe(follow);
}
