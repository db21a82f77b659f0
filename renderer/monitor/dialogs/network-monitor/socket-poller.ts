/*
 * Keeps the socket list of one session up to date by running a remote command again and again.
 * Each round asks for a snapshot, splits it, parses it against the counters of earlier rounds and
 * hands the caller partial states to merge. Rounds without a sample leave the rows alone and
 * lengthen the pause; a sample restores the normal pace.
 */
import { errorMessage } from "../../../state/error-message.ts";
import { notifyFailure } from "../../../state/notify.ts";
import { logFailure } from "../../../state/page-log.ts";
import { type Polling, startPolling } from "../polling.ts";
import { runRemoteScript } from "../remote-script.ts";
import {
  buildNetworkSnapshotCommand,
  hasNetworkSample,
  SOCKET_LIMIT,
  splitNetworkSections,
} from "./snapshot-command.ts";
import { type CounterTable, type NetworkSocketRow, parseSockets } from "./sockets.ts";
import { getCachedTiers, resetCachedTiers, setCachedTiers } from "./tier-cache.ts";

const NETWORK_REFRESH_BASE_MS = 3000;
/**
 * Caps the doubling of the pause: 3, 6, 12, then 24 seconds for as long as no sample arrives.
 */
const MAX_FAILURE_STREAK = 3;

export interface SocketsState {
  /** The session that the rows belong to. */
  sessionId?: string;
  rows: readonly NetworkSocketRow[];
  /** Missing until a first poll has succeeded. */
  updatedAt?: number;
  isTruncated: boolean;
  isLoading: boolean;
  /** The last poll failed; the rows are older. */
  isStalled: boolean;
  /** Why, if the command itself has failed. */
  failure?: string;
}

export const NO_SOCKETS: SocketsState = { rows: [], isTruncated: false, isLoading: false, isStalled: false };

/** Polls the sockets of a session. Its `pollNow` tries the strongest options of `ss` again. */
export function pollSockets(sessionId: string, onChange: (change: Partial<SocketsState>) => void): Polling {
  // Rates are differences between two polls, so this table must outlive each of them. It starts
  // empty, which makes the rates of the first poll 0.
  const counters: CounterTable = new Map();
  let failureStreak = 0;
  let hasNotified = false;

  function takeIn({ output, failure }: { output: string; failure?: string }): Partial<SocketsState> {
    const sections = splitNetworkSections(output);
    if (!hasNetworkSample(sections)) {
      failureStreak = Math.min(failureStreak + 1, MAX_FAILURE_STREAK);
      return { isStalled: true, failure };
    }
    failureStreak = 0;
    setCachedTiers(sessionId, sections);
    const sockets = parseSockets(sections, counters);
    // Reached only once parsing has succeeded, so an error that repeats at each poll is notified
    // once, not every few seconds.
    hasNotified = false;
    return { ...sockets, updatedAt: Date.now(), isStalled: false };
  }

  async function fetchConnections(signal: AbortSignal): Promise<void> {
    onChange({ isLoading: true });
    const answer = await requestSnapshot(sessionId);
    // After a stop nothing more may reach the caller, who may show another session by now.
    if (signal.aborted) return;
    try {
      onChange(takeIn(answer));
    } catch (error) {
      if (!hasNotified) notifyFailure("networkMonitor.fetchFailed", error, `network-monitor:${sessionId}`);
      hasNotified = true;
    }
    onChange({ isLoading: false });
  }

  const { pollNow, stop } = startPolling(fetchConnections, () => NETWORK_REFRESH_BASE_MS * 2 ** failureStreak);
  return {
    stop,
    pollNow() {
      // Must come before the poll, which reads the cached tiers as it builds its command.
      resetCachedTiers(sessionId);
      hasNotified = false;
      pollNow();
    },
  };
}

async function requestSnapshot(sessionId: string): Promise<{ output: string; failure?: string }> {
  const { tcp, udp } = getCachedTiers(sessionId);
  try {
    return { output: await runRemoteScript(sessionId, buildNetworkSnapshotCommand(SOCKET_LIMIT, tcp, udp)) };
  } catch (error) {
    // A failed command becomes an empty output, which has no tier mark, so it is handled as a
    // missing sample and slows the polling.
    logFailure("network-connections", error);
    return { output: "", failure: errorMessage(error) };
  }
}
