/*
 * Connects the tunnel manager to the pages and to the life of the SSH sessions. Requests from a
 * page go straight to the manager, while session events start, update or stop the forwards. Status
 * changes travel back to the window that owns the session.
 */
import { IPC_CHANNELS } from "../../../bridge/catalogue.ts";
import { coreFailure, sentenceOf } from "../../../bridge/error-kinds.ts";
import { sessionAccess } from "../../ipc/access.ts";
import { registerHandle } from "../../ipc/frame.ts";
import { sendToPage } from "../../ipc/pages.ts";
import { debugLog, messageOf } from "../../utils/logs.ts";
import { stopAtQuit } from "../../utils/stop-at-quit.ts";
import { sshManager } from "../manager.ts";
import { onSessionOpened } from "../scopes.ts";
import { tunnelManager } from "./tunnel-manager.ts";

export function registerTunnelIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.TUNNEL_CREATE, (_, sessionId, config) => tunnelManager.create(sessionId, config));
  registerHandle(IPC_CHANNELS.TUNNEL_START, (_, sessionId, tunnelId) => tunnelManager.start(sessionId, tunnelId));
  registerHandle(IPC_CHANNELS.TUNNEL_STOP, (_, sessionId, tunnelId) => tunnelManager.stop(sessionId, tunnelId));
  registerHandle(IPC_CHANNELS.TUNNEL_REMOVE, (_, sessionId, tunnelId) => tunnelManager.remove(sessionId, tunnelId));
  registerHandle(IPC_CHANNELS.TUNNEL_LIST, (_, sessionId) => tunnelManager.list(sessionId));

  // The manager passes no failure to its listeners, so these messages only say whether a forward
  // is active. The reason for a problem is found in the list.
  tunnelManager.onStatus(notifyStatus);
  sshManager.on("connected", (sessionId) => void startConfiguredTunnels(sessionId));
  sshManager.on("listener-state", (...state) => tunnelManager.noteListenerState(...state));
  sshManager.on("lost", (sessionId) => void tunnelManager.stopAll(sessionId));
  // Unlike a lost link, this also drops the rules and the ids of removed ones, which must outlast
  // a reconnect so that a removed rule does not come back.
  onSessionOpened((sessionId, scope) => scope.defer(() => tunnelManager.forgetSession(sessionId)));
  stopAtQuit("tunnels", () => Promise.all(sshManager.getSessionIds().map((id) => tunnelManager.stopAll(id))));
}

/** A forward that fails to start does not affect its session, so the user only gets a notice. */
async function startConfiguredTunnels(sessionId: string): Promise<void> {
  // The caller does not await this function, so an error that got past here would become an
  // unhandled rejection.
  try {
    // Even without configured tunnels the call below is needed, as it also starts the rules that
    // were added to the session earlier.
    const { tunnels = [] } = sshManager.getConnectionConfig(sessionId) ?? {};
    const failures = await tunnelManager.startConfigured(sessionId, tunnels);
    const [first] = failures;
    if (!first || !sshManager.isConnected(sessionId)) return; // After a reconnect, all forwards are started again.
    // Joins all failures into one, such as "A（x）、B（y）". `reduce` has no initial value, which is
    // fine because the list is not empty here.
    const details = failures
      .map(({ name, error }) => coreFailure("{}（{}）", { values: [name, error] }))
      .reduce((list, next) => coreFailure("{}、{}", { values: [list, next] }));
    debugLog("tunnel", `auto-start failures for ${sessionId}: ${messageOf(details)}`);
    // One notice covers all failures but carries the id of the first.
    notifyStatus(sessionId, first.id, false, coreFailure("隧道自动启动失败：{}", { values: [details] }));
  } catch (error) {
    debugLog("tunnel", `auto-start failed for ${sessionId}: ${messageOf(error)}`);
  }
}

function notifyStatus(sessionId: string, tunnelId: string, isActive: boolean, failure?: Error): void {
  const windowId = sessionAccess.ownerOf(sessionId);
  // Without an owning window there is no page to tell, so the status is dropped.
  if (windowId === undefined) return;
  if (!failure) sendToPage(windowId, IPC_CHANNELS.TUNNEL_STATUS, tunnelId, isActive);
  else sendToPage(windowId, IPC_CHANNELS.TUNNEL_STATUS, tunnelId, isActive, failure.message, sentenceOf(failure));
}
