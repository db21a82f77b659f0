import { MAX_KNOWN_HOSTS } from "../../../bridge/limits.ts";
import type { KnownHostEntry } from "../../../bridge/records/connections.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import type { HostKeyQuestion } from "../../state/session-questions.ts";
import { t } from "../../texts/index.ts";
import { connectionOf } from "../reconnect.ts";

/** Keeps a server's key with the connection, so that the next session to that server starts unasked. */
export async function rememberHostKey({ sessionId, hostHash, ...key }: HostKeyQuestion): Promise<void> {
  try {
    const { host, port, fingerprint, keyType, keyBase64 } = key;
    const entry = { host, port, hash: hostHash, fingerprint, keyType, keyBase64, acceptedAt: Date.now() };
    const isKept = await useConnectionStore
      .getState()
      .changeConnection(connectionOf(sessionId)?.id ?? "", ({ knownHosts }) => ({
        knownHosts: upsertKnownHost(knownHosts, entry),
      }));
    if (!isKept) throw new Error("The session's connection is no longer saved");
  } catch (error) {
    logFailure("host-key", error);
    notify("error", t("security.acceptSaveFailed"));
  }
}

/**
 * The trusted keys with one more, which is then the last. A server may have several; each stands there once. Where
 * there is no more room, the oldest one goes.
 */
function upsertKnownHost(existing: unknown, entry: KnownHostEntry): KnownHostEntry[] {
  const known: KnownHostEntry[] = Array.isArray(existing) ? existing : [];
  const isSame = ({ host, port, hash }: KnownHostEntry) =>
    host === entry.host && port === entry.port && hash === entry.hash;
  return [...known.filter((other) => !isSame(other)), entry].slice(-MAX_KNOWN_HOSTS);
}
