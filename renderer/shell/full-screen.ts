import { useAppStore } from "../state/app-store.ts";

export async function toggleFullscreen(): Promise<void> {
  try {
    await (document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen());
  } catch (error) {
    console.warn("[full screen]", error);
  }
}

/** The document also leaves full screen by itself, for instance on Escape. */
export function followFullscreen(): () => void {
  const follow = () => useAppStore.getState().setFullscreen(document.fullscreenElement !== null);
  document.addEventListener("fullscreenchange", follow);
  return () => document.removeEventListener("fullscreenchange", follow);
}
