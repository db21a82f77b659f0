import { connectionStore, decryptConnectionSecrets } from "../store/stores.ts";
import { createByteRanges } from "./byte-range.ts";
import { createCommands } from "./commands.ts";
import { mergePersistedKnownHosts } from "./connection-record.ts";
import { createDirectChannels } from "./direct-channels.ts";
import { SessionLifeCycle, type SessionServices } from "./life-cycle.ts";
import { createListings } from "./listings.ts";
import { createMonitorChannels } from "./monitor-channels.ts";
import { createRemoteForwards } from "./remote-forwards.ts";
import { SessionRequests } from "./requests.ts";
import { SessionEvents } from "./session-events.ts";
import { SessionTable } from "./session-table.ts";
import { createSftpRequests } from "./sftp-requests.ts";
import { SessionStreams } from "./streams.ts";
import { createTerminals } from "./terminals.ts";
import { createTransferCapacity } from "./transfer-capacity.ts";
import { createTransferRequests } from "./transfer-requests.ts";

/** All SSH sessions. Everything that reaches a server goes through this. */
export type SSHConnectionManager = ReturnType<typeof createSSHConnectionManager>;

/** Combines the parts of the manager. Each is in a file of its own, and gets only those that it needs. */
export function createSSHConnectionManager(services: SessionServices) {
  const table = new SessionTable();
  const events = new SessionEvents();
  const requests = new SessionRequests(table);
  const streams = new SessionStreams(requests);
  const terminals = createTerminals(table);
  const monitors = createMonitorChannels(table, streams);
  const listings = createListings(table, requests);
  const capacity = createTransferCapacity(table, requests);

  const lifeCycle = new SessionLifeCycle(
    {
      table,
      requests,
      events,
      routes: { ...requests.routes, ...streams.routes, ...monitors.routes, ...listings.routes },
      workerStarted: terminals.prepare,
      shellOpened: terminals.applyHold,
      linkLost(link, error) {
        requests.rejectAllOf(link, error);
        streams.failAllOf(link, error);
        monitors.dropLink(link.sessionId);
      },
      sessionEnded: monitors.dropSession,
    },
    services,
  );

  return {
    ...lifeCycle.operations,
    ...terminals.operations,
    ...createCommands(table, requests),
    ...createSftpRequests(requests),
    ...listings.operations,
    ...createByteRanges(table, streams),
    ...createDirectChannels(table, streams),
    ...createRemoteForwards(requests),
    ...monitors.operations,
    ...capacity,
    ...createTransferRequests(table, requests, capacity.transferTimeoutForSize),
    sendRequest: requests.send.bind(requests) as typeof requests.send,
    /** Subscribes to an event of every session; the returned function unsubscribes. */
    on: events.on,
    /**
     * Call this when the session's tab has been closed. Discards the size of its terminal and the host keys that the
     * user has accepted.
     */
    forgetSession(sessionId: string): void {
      lifeCycle.forget(sessionId);
      terminals.forget(sessionId);
    },
  };
}

/** The one manager of the core. */
export const sshManager = createSSHConnectionManager({
  decryptConnectionSecrets,
  mergePersistedKnownHosts: (config) => mergePersistedKnownHosts(connectionStore, config),
});
