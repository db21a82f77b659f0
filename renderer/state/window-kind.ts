import { windowIdOf } from "../../bridge/window-id.ts";

/** A window made for a tab that was moved out of another one. */
export const isDetachedWindow = new URLSearchParams(location.search).has("child");

/** Whether this window has shown a page before, which was reloaded or has crashed. */
export const isLoadedAgain =
  new URLSearchParams(location.search).has("reopened") ||
  performance.getEntriesByType("navigation").some((entry) => (entry as PerformanceNavigationTiming).type === "reload");

/** Names this window as the source of a tab that moves. */
export const windowId = windowIdOf(location.search);
