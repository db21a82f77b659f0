import { type EventChannel, type EventPayload, IPC_CHANNELS } from "../../bridge/catalogue.ts";
import type { ErrorKind } from "../../bridge/error-kinds.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { requireSessionAccess, sessionAccess } from "../ipc/access.ts";
import { type IpcEvent, registerHandle, registerOn, registerOutputAck } from "../ipc/frame.ts";
import { canClaimSessionFromUrl, notifySessionHandedOff, sessionHandoffs } from "../ipc/hand-off.ts";
import { onDocumentGone, onPageGone, sendToPage, windowOfPage } from "../ipc/pages.ts";
import { connectionStore, settingsStore } from "../store/stores.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { KeyedQueues } from "../utils/serial-queue.ts";
import { stopAtQuit } from "../utils/stop-at-quit.ts";
import { onWindowMovement } from "../windows/window-movement.ts";
import { LONG_COMMAND_TIMEOUT_MS } from "./commands.ts";
import { mergePersistedKnownHosts, mergeRuntimeSshSettings } from "./connection-record.ts";
import { isSessionUnavailableError } from "./lost-session.ts";
import { sshManager } from "./manager.ts";
import { RecentOutput } from "./recent-output.ts";
import { disconnectSession, endSessionScope, onSessionOpened, openSessionIds, openSessionScope } from "./scopes.ts";
import { appendSessionLog } from "./session-log.ts";
import { TerminalOutput } from "./terminal-output.ts";
import { allWorkerThreadsEnded } from "./worker-thread.ts";

const recentOutput = new RecentOutput();
const output = new TerminalOutput({
  send(sessionId, text) {
    const isSent = sendToOwner(sessionId, IPC_CHANNELS.SSH_DATA, sessionId, text);
    if (isSent) recentOutput.add(sessionId, text);
    return isSent;
  },
  hold: sshManager.holdOutput,
});

/** Runs the reconnects and disconnects of each session one after another. */
const restarts = new KeyedQueues();

/** The events of sessions that wait for the page that will take them over, in order. */
const keptEvents = new Map<string, (() => void)[]>();

/** Makes the page the owner of the session. From now on it receives all its events. */
export function attachSshWindowListeners(sessionId: string, windowId: number): void {
  sessionAccess.transfer(sessionId, windowId);
  openSessionScope(sessionId);
  output.deliver(sessionId);
  const kept = keptEvents.get(sessionId) ?? [];
  keptEvents.delete(sessionId);
  for (const send of kept) send();
}

/**
 * Keeps the output and events of a session while it moves from one page to another, for the page that will attach to
 * it. Earlier output is still sent to the previous page.
 */
export function keepSessionOutput(sessionId: string): void {
  output.flush(sessionId);
  keepUnsentOutput(sessionId);
}

function keepUnsentOutput(sessionId: string): void {
  output.keep(sessionId);
  keptEvents.set(sessionId, keptEvents.get(sessionId) ?? []);
}

/**
 * Slows down large amounts of terminal output while the user waits for a window, because they compete with its files
 * and requests for the connection to the browser and for the processors. Call the returned function to end this.
 */
export function slowDownFloods(): () => void {
  openingWindows += 1;
  output.setSlow(true);
  return () => {
    openingWindows -= 1;
    output.setSlow(openingWindows > 0);
  };
}

let openingWindows = 0;

/** Returns the latest output of the session that was sent to a page. */
export const readRecentOutput = (sessionId: string): string => recentOutput.read(sessionId);

export function registerSshIpcHandlers(): void {
  registerHandle(IPC_CHANNELS.SSH_CONNECT, async (event, config) => {
    try {
      return await openSession(event, sshManager.generateSessionId(), config);
    } catch (error) {
      debugLog("ipc", `SSH_CONNECT failed: ${messageOf(error)}`);
      throw error;
    }
  });
  registerHandle(IPC_CHANNELS.SSH_RECONNECT, (event, sessionId, config) =>
    restarts.run(sessionId, () => openSession(event, requireSessionAccess(event, sessionId), config)),
  );
  registerHandle(IPC_CHANNELS.SSH_DISCONNECT, async (_, sessionId, isTabClosed) => {
    if (isTabClosed) return endSession(sessionId);
    // Waits for a reconnect that was requested before, because its link would otherwise stay open.
    await restarts.run(sessionId, () => disconnectSession(sessionId));
  });
  registerHandle(IPC_CHANNELS.SSH_REATTACH, async (event, sessionId) => {
    if (canClaimSessionFromUrl(event, sessionId)) {
      await sessionHandoffs.get(sessionId)?.claim();
      return sshManager.getStatus(sessionId);
    }
    if (!sessionAccess.isOwner(sessionId, event.windowId)) throw new Error("Session cannot be claimed by this window");
    attachSshWindowListeners(sessionId, event.windowId);
    notifySessionHandedOff(sessionId, event.windowId);
    sshManager.repeatQuestion(sessionId);
    return sshManager.getStatus(sessionId);
  });

  registerOn(IPC_CHANNELS.SSH_HOST_KEY_RESPONSE, (_, sessionId, accept) =>
    sshManager.respondHostKey(sessionId, accept),
  );
  registerOn(IPC_CHANNELS.SSH_LOGIN_ANSWER, (_, sessionId, questionId, answers) =>
    sshManager.answerLoginQuestion(sessionId, questionId, answers),
  );
  registerOn(IPC_CHANNELS.SSH_WRITE, (_, sessionId, data, isAnswer) => sshManager.write(sessionId, data, isAnswer));
  registerOn(IPC_CHANNELS.SSH_RESIZE, (_, sessionId, cols, rows) => sshManager.resize(sessionId, cols, rows));
  registerOutputAck((_, sessionId, length) => output.acknowledge(sessionId, length));
  registerHandle(IPC_CHANNELS.SSH_EXEC, async (_, sessionId, command, kind) => {
    try {
      const timeoutMs = kind === "long" ? LONG_COMMAND_TIMEOUT_MS : undefined;
      return await sshManager.exec(sessionId, command, timeoutMs, kind === "minor");
    } catch (error) {
      if (isSessionUnavailableError(error)) return "";
      throw error;
    }
  });

  routeSessionEvents();
  onWindowMovement((isMoving) => (isMoving ? sshManager.pauseAllData() : sshManager.resumeAllData()));
  onSessionOpened((sessionId, scope) => {
    scope.defer(() => sessionAccess.revokeSession(sessionId));
    scope.defer(() => sshManager.forgetSession(sessionId));
    scope.defer(() => output.forget(sessionId));
    scope.defer(() => recentOutput.forget(sessionId));
    scope.defer(() => keptEvents.delete(sessionId));
  });
  onDocumentGone((windowId) => sessionAccess.ownedBy(windowId).forEach(keepUnsentOutput));
  onPageGone(endOrphanedSessions);
  stopAtQuit("sessions", () => Promise.all(sshManager.getSessionIds().map(sshManager.disconnect)));
  stopAtQuit("files", allWorkerThreadsEnded);
}

async function openSession({ windowId }: IpcEvent, sessionId: string, config: ConnectionConfig): Promise<string> {
  const withKnownHosts = await mergePersistedKnownHosts(connectionStore, config);
  const record = mergeRuntimeSshSettings(withKnownHosts, await settingsStore.get());
  if (!windowOfPage(windowId)) throw new Error("The window has gone before its session was opened");
  attachSshWindowListeners(sessionId, windowId);
  sshManager.startConnect(sessionId, record);
  return sessionId;
}

function routeSessionEvents(): void {
  /** Sends an event to the session's page, after all output that came before it. */
  const notify = <Name extends EventChannel>(sessionId: string, channel: Name, ...payload: EventPayload<Name>) => {
    const send = () => {
      output.flush(sessionId);
      sendToOwner(sessionId, channel, ...payload);
    };
    const kept = keptEvents.get(sessionId);
    if (kept) kept.push(send);
    else send();
  };
  sshManager.on("data", (id, text) => {
    output.push(id, text);
    if (sshManager.getConnectionConfig(id)?.logSession) void appendSessionLog(id, text);
  });
  sshManager.on("connected", (id) => notify(id, IPC_CHANNELS.SSH_CONNECTED, id));
  sshManager.on("files-only", (id) => notify(id, IPC_CHANNELS.SSH_FILES_ONLY, id));
  sshManager.on("host-key-verify", (id, info) => notify(id, IPC_CHANNELS.SSH_HOST_KEY_VERIFY, id, info));
  sshManager.on("login-question", (id, question) => notify(id, IPC_CHANNELS.SSH_LOGIN_QUESTION, id, question));
  sshManager.on("retrying", (id, info) => notify(id, IPC_CHANNELS.SSH_RETRYING, id, info));
  sshManager.on("error", (id, text, kind, jumpHost) => {
    const details = [kind, jumpHost].filter((detail) => detail !== undefined) as [ErrorKind?, number?];
    notify(id, IPC_CHANNELS.SSH_ERROR, id, text, ...details);
  });
  sshManager.on("closed", (id, info) => notify(id, IPC_CHANNELS.SSH_CLOSED, id, info));
}

/** Returns false if no page shows the session. */
function sendToOwner<Name extends EventChannel>(
  sessionId: string,
  channel: Name,
  ...payload: EventPayload<Name>
): boolean {
  const windowId = sessionAccess.ownerOf(sessionId);
  if (windowId === undefined || !windowOfPage(windowId)) return false;
  sendToPage(windowId, channel, ...payload);
  return true;
}

/**
 * Ends the session for good, after a reconnect that was requested before. A later one is refused, because the session
 * has no owner any more.
 */
export function endSession(sessionId: string): Promise<void> {
  return restarts.run(sessionId, async () => {
    try {
      await disconnectSession(sessionId);
    } finally {
      await endSessionScope(sessionId);
    }
  });
}

/** Ends the sessions of a closed window. They are the ones without an owner. */
async function endOrphanedSessions(): Promise<void> {
  const orphans = openSessionIds().filter((sessionId) => sessionAccess.ownerOf(sessionId) === undefined);
  await Promise.all(orphans.map(endSession));
}
