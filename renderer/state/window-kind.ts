import { windowIdOf } from "../../bridge/window-id.ts";

/** A window made for a tab that was moved out of another one. */
export const isDetachedWindow = new URLSearchParams(location.search).has("child");

/** Names this window as the source of a tab that moves. */
export const windowId = windowIdOf(location.search);
