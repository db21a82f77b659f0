import type { StateCreator } from "zustand";
import type { LoginRefusal } from "../../bridge/error-kinds.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { SshSessionStatus } from "../../bridge/records/sessions.ts";
import type { ConnectionState } from "./connection-store.ts";

/** A live or ended session of this window. */
export interface SessionEntry {
  id: string;
  /** The saved connection it was made from; empty when that is not known. */
  connectionId: string;
  /** That connection, if it has been deleted since. With it, the session can still be connected again. */
  deletedConnection?: ConnectionConfig;
  connectionName: string;
  host: string;
  /** The account and the server that its last link led to. */
  server?: string;
  status: SshSessionStatus | "error";
  cols: number;
  rows: number;
  connectedAt?: number;
  /** The account has no shell, and the terminal stays empty. */
  hasFilesOnly?: boolean;
  error?: string;
  /** Why the login has failed, and the place of the jump host where it did, if that was not the server. */
  refusal?: { kind: LoginRefusal; jumpHost?: number | undefined };
  disconnectedAt?: number;
  disconnectReason?: string;
  /** More about the reason, in the words of the server or the system. */
  disconnectDetail?: string;
}

export interface SessionSlice {
  /** By session id, in the order they were added. */
  sessions: ReadonlyMap<string, SessionEntry>;
  addSession(session: SessionEntry): void;
  /** A field given as `undefined` is cleared. News of a session that is not here yet waits for `addSession`. */
  updateSession(id: string, updates: Partial<SessionEntry>): void;
  removeSession(id: string): void;
}

export function countConnected({ sessions }: Pick<SessionSlice, "sessions">): number {
  return [...sessions.values()].filter(({ status }) => status === "connected").length;
}

/** The core can report on a session before `connect` has returned its id to the caller who adds it. */
const PENDING_SESSION_UPDATE_TTL_MS = 30_000;
const pendingSessionUpdates = new Map<
  string,
  { updates: Partial<SessionEntry>; timer: ReturnType<typeof setTimeout> }
>();

function queuePendingUpdate(id: string, updates: Partial<SessionEntry>): void {
  const waiting = pendingSessionUpdates.get(id);
  clearTimeout(waiting?.timer);
  const timer = setTimeout(() => pendingSessionUpdates.delete(id), PENDING_SESSION_UPDATE_TTL_MS);
  pendingSessionUpdates.set(id, { updates: { ...waiting?.updates, ...updates }, timer });
}

function takePendingUpdates(id: string): Partial<SessionEntry> | undefined {
  const waiting = pendingSessionUpdates.get(id);
  clearTimeout(waiting?.timer);
  pendingSessionUpdates.delete(id);
  return waiting?.updates;
}

export const sessionSlice: StateCreator<ConnectionState, [], [], SessionSlice> = (set, get) => ({
  sessions: new Map(),
  addSession: (session) => {
    const entry = { ...session, ...takePendingUpdates(session.id) };
    set(({ sessions }) => ({ sessions: new Map(sessions).set(session.id, entry) }));
  },
  updateSession: (id, updates) => {
    const { sessions } = get();
    const session = sessions.get(id);
    if (!session) return queuePendingUpdate(id, updates);
    const fields = Object.keys(updates) as (keyof SessionEntry)[];
    if (fields.every((field) => updates[field] === session[field])) return;
    set({ sessions: new Map(sessions).set(id, { ...session, ...updates }) });
  },
  removeSession: (id) => {
    const sessions = new Map(get().sessions);
    if (sessions.delete(id)) set({ sessions });
  },
});
