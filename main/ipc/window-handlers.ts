/*
 * Lets a page control its own window and ask the application to quit. The handlers take the window
 * from the event, so a page cannot name another one. Register them once, since a repeated channel
 * throws.
 */
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerClosingHandlers, requestQuit, requestWindowClose } from "../app/closing.ts";
import { registerHandle } from "./frame.ts";

/** The buttons of a window that draws its own title bar, and the question before it closes. */
export function registerWindowIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.WINDOW_MINIMIZE, ({ window }) => window.minimize());
  registerHandle(IPC_CHANNELS.WINDOW_MAXIMIZE, async ({ window }) => {
    if ((await window.state()) === "maximized") await window.restore();
    else await window.maximize();
  });
  registerHandle(IPC_CHANNELS.WINDOW_IS_MAXIMIZED, async ({ window }) => (await window.state()) === "maximized");
  // `void` discards the result, so the reply does not wait for the window to close.
  registerHandle(IPC_CHANNELS.WINDOW_CLOSE, ({ window }) => void requestWindowClose(window));
  registerHandle(IPC_CHANNELS.WINDOW_REQUEST_APP_QUIT, ({ window }) => void requestQuit(window));
  registerClosingHandlers();
}
