import { randomUUID } from "node:crypto";
import path from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import { kindOf } from "../../bridge/error-kinds.ts";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import { isSessionUnavailableError } from "../ssh/lost-session.ts";
import { sshManager } from "../ssh/manager.ts";
import { getStoreDir } from "../utils/data-directory.ts";
import { JsonFile } from "../utils/json-file.ts";
import { debugLog, messageOf } from "../utils/logs.ts";
import { readJsonObject } from "../utils/read-json.ts";

/*
 * An operation on a server can be interrupted between two steps, because the connection is lost or this program is
 * killed. Before such an operation starts, it records the repair that an interruption would make necessary. The repair
 * is carried out as soon as a session with the same account is connected, even after a restart.
 */

/**
 * Identifies the account on which files were left behind. After a session has ended, only its saved connection may
 * still be known.
 */
export interface RemoteOwner {
  sessionId: string;
  connectionId?: string | undefined;
}

const recordSchema = z.strictObject({
  kind: z.string(),
  paths: z.record(z.string(), z.string()),
  connectionId: z.string().optional(),
  account: z.string().optional(),
});
type RepairRecord = z.infer<typeof recordSchema>;

interface RepairKind {
  /** Must do nothing if there is nothing left to repair. */
  carryOut(sessionId: string, paths: never): Promise<unknown>;
  /** Whether a repair that the server refuses is tried again with each new session. Otherwise it is given up. */
  isRetried: boolean;
}

const kinds = new Map<string, RepairKind>();
const records = new Map<string, RepairRecord>();
/** The ids of repairs whose operation is still running, or that are being carried out. */
const inUse = new Set<string>();
let file: JsonFile | undefined;

export const connectionIdFor = (sessionId: string): string | undefined => sshManager.getConnectionConfig(sessionId)?.id;

const accountOf = ({ host, port, username, proxyJump = [] }: ConnectionConfig) =>
  [...proxyJump.map((jump) => `${jump.host}:${jump.port}`), `${username}@${host}:${port}`].join(" ");

/** Whether the owner's paths refer to the same files as those of the other session. */
export function isOnSameServer({ sessionId, connectionId }: RemoteOwner, otherSessionId: string): boolean {
  const [config, other] = [sessionId, otherSessionId].map(sshManager.getConnectionConfig);
  if (sessionId === otherSessionId || !other) return sessionId === otherSessionId;
  return config ? accountOf(config) === accountOf(other) : connectionId === other.id;
}

/**
 * Defines a kind of repair, and returns the function that creates repairs of that kind. Only their paths are stored.
 */
export function defineRepair<Paths extends Record<string, string>>(
  kind: string,
  carryOut: (sessionId: string, paths: Paths) => Promise<unknown>,
  { isRetried = false } = {},
): (owner: RemoteOwner, paths: Paths) => Repair {
  kinds.set(kind, { carryOut, isRetried });
  return (owner, paths) => new Repair(kind, owner, paths);
}

export class Repair {
  readonly #id: string = randomUUID();
  readonly #sessionId: string;
  readonly #record: RepairRecord;
  #isDropped = false;

  constructor(kind: string, { sessionId, connectionId }: RemoteOwner, paths: Record<string, string>) {
    const config = sshManager.getConnectionConfig(sessionId);
    this.#sessionId = sessionId;
    this.#record = { kind, paths, connectionId: connectionId ?? config?.id, account: config && accountOf(config) };
  }

  /** Where something may be left. */
  get paths(): string[] {
    return Object.values(this.#record.paths);
  }

  /**
   * Stores the repair, so that it is carried out even if this program is killed. Completes when it has been written to
   * disk.
   */
  async record(): Promise<this> {
    inUse.add(this.#id);
    records.set(this.#id, this.#record);
    await save();
    return this;
  }

  /** Discards the repair, because the operation has succeeded. */
  drop(): void {
    this.#isDropped = true;
    forget(this.#id);
  }

  /**
   * Carries out the repair now, or when the server can be reached again. Returns false if the server refuses. Never
   * fails.
   */
  async carryOut(): Promise<boolean> {
    if (this.#isDropped) return true;
    records.set(this.#id, this.#record);
    return attempt(this.#id, this.#sessionId);
  }
}

/** How long a server may still do what it was asked over a link that was lost. */
const AFTERMATH_MS = 5 * 60_000;
const FIRST_PAUSE_MS = 3000;
/** When to try again after a server has not answered in time. */
const UNANSWERED_PAUSE_MS = 60_000;

/** When any link was lost last. */
let lastLossAt = Number.NEGATIVE_INFINITY;
sshManager.on("lost", () => {
  lastLossAt = performance.now();
});

/**
 * Carries out a repair. After a lost link it is repeated, with growing pauses, because a busy server may do only later
 * what is repaired, such as creating a file that has been removed.
 */
async function attempt(id: string, sessionId: string, lossAt = lastLossAt, isRepeated = false): Promise<boolean> {
  const record = records.get(id);
  const kind = record && kinds.get(record.kind);
  if (!kind) return true;
  inUse.add(id);
  const sinceLossMs = performance.now() - lossAt;
  const pause = (ms: number) => sleep(ms, undefined, { ref: false });
  try {
    await kind.carryOut(sessionId, record.paths as never);
    if (sinceLossMs > AFTERMATH_MS) forget(id);
    else {
      void save();
      void pause(Math.max(FIRST_PAUSE_MS, 3 * sinceLossMs)).then(() => attempt(id, sessionId, lossAt, true));
    }
    return true;
  } catch (error) {
    debugLog("sftp", `repair ${record.kind} failed sessionId=${sessionId}: ${messageOf(error)}`);
    const isUnanswered = kindOf(error) === "timeout";
    const isOutOfReach = isUnanswered || isSessionUnavailableError(error);
    const hasOwner = record.account !== undefined || record.connectionId !== undefined;
    // What is refused after it was done once needs no repair any more: its folder may have been deleted.
    const isKept = isOutOfReach ? hasOwner : kind.isRetried && !isRepeated;
    if (!isKept) forget(id);
    const other = isSessionUnavailableError(error) && connectedSessionsOf(record).find((it) => it !== sessionId);
    if (isKept && other) return attempt(id, other);
    inUse.delete(id);
    if (isKept) void save();
    if (isUnanswered) void pause(UNANSWERED_PAUSE_MS).then(() => inUse.has(id) || attempt(id, sessionId));
    return isOutOfReach;
  }
}

const connectedSessionsOf = (record: RepairRecord) =>
  sshManager.getSessionIds().filter((id) => sshManager.isConnected(id) && isOnServerOf(record, id));

function isOnServerOf({ account, connectionId }: RepairRecord, sessionId: string): boolean {
  const config = sshManager.getConnectionConfig(sessionId);
  // The saved connection may have been changed to another host, where the same paths are different files.
  return config !== undefined && (account ? account === accountOf(config) : connectionId === config.id);
}

/** Call this when a folder has been renamed: what waits there for its repair has moved along. */
export function moveRepairs(sessionId: string, oldPath: string, newPath: string): void {
  let hasChanged = false;
  for (const record of records.values()) {
    if (!isOnServerOf(record, sessionId)) continue;
    for (const [name, value] of Object.entries(record.paths)) {
      if (!value.startsWith(`${oldPath}/`)) continue;
      record.paths[name] = newPath + value.slice(oldPath.length);
      hasChanged = true;
    }
  }
  if (hasChanged) void save();
}

function forget(id: string): void {
  inUse.delete(id);
  if (records.delete(id)) void save();
}

let isFileEmpty = true;

/** If the record cannot be written, for example on a full disk, the operation continues without it. */
async function save(): Promise<void> {
  // Most repairs are carried out or dropped at once, so an empty file need not be written again.
  if (records.size === 0 && isFileEmpty) return;
  isFileEmpty = records.size === 0;
  await file
    ?.write(Object.fromEntries(records))
    .catch((error) => debugLog("sftp", `failed to save the repairs: ${messageOf(error)}`));
}

/** Loads the repairs that earlier runs of the program have left. */
export function loadRepairs(): void {
  file = new JsonFile(path.join(getStoreDir(), "server-repairs.json"), 0);
  for (const [id, value] of Object.entries(readJsonObject(file.path) ?? {})) {
    const record = recordSchema.safeParse(value).data;
    if (record) records.set(id, record);
  }
  isFileEmpty = records.size === 0;
}

/** Repairs that concern the same path follow one another in the order in which they were recorded. */
sshManager.on("connected", (sessionId) => {
  const due = [...records].filter(([id, record]) => !inUse.has(id) && isOnServerOf(record, sessionId));
  const latest = new Map<string, Promise<unknown>>();
  for (const [id, record] of due) {
    inUse.add(id);
    const paths = Object.values(record.paths);
    const repair = Promise.all(paths.map((it) => latest.get(it))).then(() => attempt(id, sessionId, performance.now()));
    for (const it of paths) latest.set(it, repair);
  }
});
