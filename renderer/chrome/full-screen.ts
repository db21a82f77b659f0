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
    // Dialogs and the programs in a terminal need the key as much as ever. Held down, it still leaves full screen.
    // Asked for beforehand, it is theirs from the first moment.
    await navigator.keyboard.lock(["Escape"]);
    await document.documentElement.requestFullscreen();
  } catch (error) {
    logFailure("full screen", error);
  }
}

/** The document also leaves full screen by itself, for instance while Escape is held down. */
export function followFullscreen(): () => void {
  const follow = () => useAppStore.getState().setFullscreen(document.fullscreenElement !== null);
  document.addEventListener("fullscreenchange", follow);
  return () => document.removeEventListener("fullscreenchange", follow);
}
