import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { Desktop } from "../../desktop/types.ts";
import { registerHandle, registerOn } from "../ipc/frame.ts";
import { settingsStore } from "../store/stores.ts";
import { registerClosingHandlers, requestQuit, requestWindowClose } from "../windows/closing.ts";
import { resizeWindow } from "../windows/window-size.ts";

/**
 * Registers the handlers for the window buttons that a page draws itself, for the window's size, and for closing it.
 */
export function registerWindowIpcHandlers(desktop: Desktop): void {
  registerHandle(IPC_CHANNELS.WINDOW_MINIMIZE, ({ window }) => window.minimize());
  registerHandle(IPC_CHANNELS.WINDOW_MAXIMIZE, async ({ window }) => {
    if ((await window.state()) === "maximized") await window.restore();
    else await window.maximize();
  });
  registerHandle(IPC_CHANNELS.WINDOW_IS_MAXIMIZED, async ({ window }) => (await window.state()) === "maximized");
  registerHandle(IPC_CHANNELS.WINDOW_CLOSE, ({ window }) => void requestWindowClose(window));
  registerOn(IPC_CHANNELS.SYSTEM_CLOSE_CURRENT_WINDOW, ({ window }) => void requestWindowClose(window));
  registerOn(IPC_CHANNELS.SYSTEM_SET_WINDOW_SIZE, async ({ window }, width, height) => {
    const size = await resizeWindow(desktop, window, { width, height });
    await settingsStore.change((settings) => Object.assign(settings.window, size));
  });
  registerHandle(IPC_CHANNELS.WINDOW_REQUEST_APP_QUIT, ({ window }) => void requestQuit(window));
  registerClosingHandlers();
}
