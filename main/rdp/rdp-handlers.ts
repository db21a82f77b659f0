/*
 * Connects a page's Remote Desktop requests to the session manager and sends the manager's news
 * back to the page that each session belongs to. The id of the saved connection serves as the
 * session id throughout.
 */
import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { registerHandle } from "../ipc/frame.ts";
import { sendToPage } from "../ipc/pages.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { type RdpManager, rdpManager } from "./rdp-manager.ts";

/**
 * A caller can pass its own manager, for instance one made for another platform. `setCallbacks`
 * replaces the manager's earlier callbacks.
 */
export function registerRdpIpcHandlers(manager: RdpManager = rdpManager): void {
  manager.setCallbacks({
    onConnected: (sessionId, windowId) => sendToPage(windowId, IPC_CHANNELS.RDP_CONNECTED, sessionId),
    onClosed: (sessionId, windowId) => sendToPage(windowId, IPC_CHANNELS.RDP_CLOSED, sessionId),
    onError: (sessionId, windowId, error) => sendToPage(windowId, IPC_CHANNELS.RDP_ERROR, sessionId, error),
  });
  registerHandle(IPC_CHANNELS.RDP_CONNECT, async ({ windowId }, config) => {
    if (config.type !== "rdp") throw new Error("RDP connection type required");
    await manager.connect(config.id, config, windowId);
    return config.id;
  });
  registerHandle(IPC_CHANNELS.RDP_DISCONNECT, async ({ windowId }, sessionId) => {
    // A session that has ended has no owner, so disconnecting it a second time is rejected here as
    // well.
    if (!manager.isOwner(sessionId, windowId)) throw new Error("RDP session is not owned by this window");
    await manager.disconnect(sessionId);
  });
  // This must not wait for the tunnels: an unresponsive server would use up the time that is left to remove the stored
  // passwords.
  stopAtQuit("services", () => manager.disconnectAll());
}
