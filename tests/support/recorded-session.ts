/*
 * Fills one real session table with connected sessions and hands it back beside them in the order
 * of the ids given. Whatever is posted to a session's worker lands in that session's own array, so
 * a test can read what was sent, and in which order, without a thread.
 */
import type { Worker } from "node:worker_threads";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { MessageToWorker } from "../../main/ssh/protocol.ts";
import { type SessionLink, SessionTable } from "../../main/ssh/session-table.ts";
import { ShellWatch } from "../../main/ssh/shell-watch.ts";

/** Sessions whose workers only record the messages that they get, for tests of timing and fairness. */
export function recordSessions(...sessionIds: string[]) {
  const table = new SessionTable();
  const sessions = sessionIds.map((sessionId) => {
    const messages: MessageToWorker[] = [];
    // Messages are kept by reference, not cloned, so a later change to one shows here too.
    const worker = { postMessage: (message: MessageToWorker) => messages.push(message) } as unknown as Worker;
    const shell = new ShellWatch(() => {});
    shell.setReady();
    const connection: SessionLink = {
      sessionId,
      worker,
      config: { autoReconnect: true } as ConnectionConfig,
      isReconnect: false,
      status: "connected",
      isDisconnecting: false,
      isRetired: false,
      retired: Promise.withResolvers(),
      recentOutput: "",
      shell,
      hasAnswered: true,
      activityCount: 0,
    };
    table.put(connection);
    return { connection, messages };
  });
  return { table, sessions };
}
