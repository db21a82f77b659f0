import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { AppWindow } from "../../desktop/types.ts";
import { sendToPage } from "../ipc/pages.ts";

/** The user has stopped moving or resizing a window if it has not changed for this long. */
const REST_AFTER_MS = 180;

const movingWindows = new Map<number, NodeJS.Timeout>();
const listeners = new Set<(isMoving: boolean) => void>();

/** Whether the user is moving or resizing any window. Terminal output and monitor data are delayed meanwhile. */
export const isAnyWindowMoving = (): boolean => movingWindows.size > 0;

export function onWindowMovement(listener: (isMoving: boolean) => void): void {
  listeners.add(listener);
}

export function installWindowMoveStateSync(window: AppWindow): void {
  const move = () => {
    const wasMoving = movingWindows.has(window.id);
    clearTimeout(movingWindows.get(window.id));
    change(() => movingWindows.set(window.id, setTimeout(rest, REST_AFTER_MS)));
    if (!wasMoving) sendToPage(window.id, IPC_CHANNELS.SYSTEM_WINDOW_MOVE_STATE, true);
  };
  const rest = () => {
    change(() => movingWindows.delete(window.id));
    sendToPage(window.id, IPC_CHANNELS.SYSTEM_WINDOW_MOVE_STATE, false);
  };
  window.on("moved", move);
  window.on("resized", move);
  window.on("closed", () => {
    clearTimeout(movingWindows.get(window.id));
    change(() => movingWindows.delete(window.id));
  });
}

function change(apply: () => unknown) {
  const wasMoving = isAnyWindowMoving();
  apply();
  if (isAnyWindowMoving() === wasMoving) return;
  for (const listener of listeners) listener(!wasMoving);
}
