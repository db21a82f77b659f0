import { useSyncExternalStore } from "react";
import { setVisibleInterval } from "../kit/visible-interval.ts";
import { useMonitorStore } from "./monitor-store.ts";

type MonitorState = ReturnType<typeof useMonitorStore.getState>;

const REFRESH_MS = 500;
const subscribe = (onChange: () => void) => setVisibleInterval(onChange, REFRESH_MS);

/**
 * Reads the monitor store for what is on show all day. Figures arrive several times a second, and each arrival would
 * cost a frame; read here, they are drawn in the frames in which the cursor blinks and the clock moves anyway.
 */
export function useFigures<Selected>(select: (state: MonitorState) => Selected): Selected {
  return useSyncExternalStore(subscribe, () => select(useMonitorStore.getState()));
}
