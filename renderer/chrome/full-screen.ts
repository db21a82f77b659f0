import { useAppStore } from "../state/app-store.ts";
import { logFailure } from "../state/page-log.ts";

declare global {
  interface Navigator {
    keyboard: { lock(codes: string[]): Promise<void> };
  }
}

export async function toggleFullscreen(): Promise<void> {
  try {
    if (document.fullscreenElement) return await document.exitFullscreen();
    // Otherwise the browser would take every press of Escape to leave full screen, and dialogs and terminal programs
    // would never get one. Holding the key down still leaves full screen. The lock comes first, so that it holds as
    // soon as the window is full screen.
    await navigator.keyboard.lock(["Escape"]);
    await document.documentElement.requestFullscreen();
  } catch (error) {
    logFailure("full-screen", error);
  }
}

/** The document also leaves full screen by itself, for instance while Escape is held down. */
export function followFullscreen(): () => void {
  const follow = () => useAppStore.getState().setFullscreen(document.fullscreenElement !== null);
  document.addEventListener("fullscreenchange", follow);
  return () => document.removeEventListener("fullscreenchange", follow);
}
