/*
 * Builds the script text that gives a page its `zyravik` object. On the page, `connectPort` turns
 * the port into `post`, `request` and `listen`, and `createMembers` makes one function for each
 * catalogue row, keyed by a path such as "sftp.rename". `replaceMembers` then wraps some of these,
 * so it must run after `createMembers`, and `publishMembers` comes last because it freezes what it
 * publishes. Values from this module reach the page as arguments written into the script as
 * literals.
 */
import type { PagePort } from "../desktop/types.ts";
import { LONGEST_TERMINAL_INPUT } from "./catalogue/sessions.ts";
import { CATALOGUE } from "./catalogue.ts";
import { passLongTexts, TEXT_PART_LENGTH } from "./long-texts.ts";
import type { EntryRow, ListStreamBatch, RemoteFileEntry } from "./records/transfers.ts";
import { ANNOUNCED_EVENTS, type CoreMessage, FLOOD_EVENT, type PageMessage } from "./wire.ts";

type MemberKind = "request" | "message" | "event";
type MemberRow = [member: string, kind: MemberKind, channel: string, argumentCount: number];
/**
 * The return value matters for the flood event: a returned promise delays the acknowledgement
 * until it settles.
 */
type Callback = (...payload: unknown[]) => unknown;
type Member = (...args: never[]) => unknown;

/** `sftp.listDirStream` stands in the catalogue twice; its event row is handled by the member itself. */
const MEMBER_ROWS = Object.values(CATALOGUE)
  .filter(({ member, kind }) => !(member === "sftp.listDirStream" && kind === "event"))
  .map((entry): MemberRow => [entry.member, entry.kind, entry.name, entry.kind === "event" ? 0 : entry.args.length]);

/*
 * The functions below run in the page as their own text, so each of them uses nothing from outside itself.
 */

/** Sends calls to the core, and brings its answers and events to whoever waits for them. */
function connectPort(port: PagePort, announcedEvents: readonly string[], floodEvent: string) {
  // Requests without a reply yet, by id. The channel is kept for the error text.
  const waiting = new Map<number, { channel: string; resolve(result: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ callback: Callback }>>();
  let lastId = 0;

  function post(id: number, channel: string, args: unknown[]) {
    // Trailing undefined arguments are dropped, since JSON would turn them into null. ["a",
    // undefined, "b", undefined] gives 3 and is sent as ["a", null, "b"]; with nothing but
    // undefined the count is 0.
    const presentCount = args.findLastIndex((argument) => argument !== undefined) + 1;
    port.send(JSON.stringify([id, channel, args.slice(0, presentCount)] satisfies PageMessage));
  }

  function request(channel: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      // Ids begin at 1, because 0 marks a message without a reply.
      const id = ++lastId;
      post(id, channel, args);
      // If `post` throws, for instance on an argument that JSON cannot express, the promise
      // rejects and no entry is left behind.
      waiting.set(id, { channel, resolve, reject });
    });
  }

  function announce(channel: string) {
    if (announcedEvents.includes(channel)) post(0, channel, [(listeners.get(channel)?.size ?? 0) > 0]);
  }

  function listen(channel: string, callback: Callback) {
    const registered = listeners.get(channel) ?? new Set();
    // The wrapper gives each registration its own identity, so a callback registered twice is
    // called twice and each removal takes away just one.
    const listener = { callback };
    listeners.set(channel, registered.add(listener));
    if (registered.size === 1) announce(channel);
    return () => {
      // A second call deletes nothing and so announces nothing. The emptied set stays in the map,
      // so later registrations share it with this closure.
      if (registered.delete(listener) && registered.size === 0) announce(channel);
    };
  }

  function deliver(channel: string, payload: unknown[]) {
    const registered = listeners.get(channel) ?? new Set();
    const answers: unknown[] = [];
    // The copy keeps listeners that are added during delivery from getting this event.
    for (const listener of [...registered]) {
      if (!registered.has(listener)) continue; // an earlier callback has just removed it
      try {
        answers.push(listener.callback(...payload));
      } catch (error) {
        reportError(error);
      }
    }
    announce(channel); // acknowledges the event
    if (channel !== floodEvent) return;
    const [sessionId, text] = payload as [string, string];
    // The core hears of the text once every answer has settled, whether fulfilled or rejected.
    // Without listeners that happens at once, so the flow does not stall. The length counts UTF-16
    // units.
    void Promise.allSettled(answers).then(() => post(0, channel, [sessionId, text.length]));
  }

  port.onMessage = (text) => {
    // JSON text from `JSON.stringify` has no raw line break, so the first one ends the JSON.
    // `["ssh:data",["s1"]]`, a line break and "ls" become the payload ["s1", "ls"].
    const lineEnd = text.indexOf("\n");
    const message: CoreMessage = JSON.parse(lineEnd < 0 ? text : text.slice(0, lineEnd));
    if (typeof message[0] === "string") {
      const payload = message[1] as unknown[];
      deliver(message[0], lineEnd < 0 ? payload : [...payload, text.slice(lineEnd + 1)]);
      return;
    }
    const [id, succeeded, result] = message;
    const call = waiting.get(id);
    waiting.delete(id);
    if (succeeded) return call?.resolve(result);
    const { error, ...details } = result;
    // The other fields of the failure become properties of the error. A reply with an unknown id
    // is ignored.
    call?.reject(Object.assign(new Error(`Error invoking remote method '${call.channel}': ${error}`), details));
  };

  // Nothing listens yet, so the core is told [false] for each of these events.
  for (const channel of announcedEvents) announce(channel);
  return { post, request, listen };
}

type Wire = ReturnType<typeof connectPort>;
type Members = Record<string, Member>;

function createMembers({ post, request, listen }: Wire, rows: MemberRow[]): Members {
  const members: Members = {};
  for (const [member, kind, channel, argumentCount] of rows) {
    // Arguments beyond those in the catalogue are cut off before sending.
    if (kind === "request") members[member] = (...args) => request(channel, args.slice(0, argumentCount));
    else if (kind === "message") members[member] = (...args) => post(0, channel, args.slice(0, argumentCount));
    else members[member] = (callback: Callback) => listen(channel, callback);
  }
  return members;
}

/** What does more than to pass its arguments on, or needs no core. */
function replaceMembers(members: Members, port: PagePort, { listen }: Wire, longestWrite: number, platform: string) {
  // The generated members are taken out first, so that the replacements below call them and not
  // themselves.
  const {
    "sftp.listDirStream": listDirStream,
    "sftp.download": download,
    "system.localTraceStop": stopTrace,
    "ssh.write": write,
  } = members as Record<"sftp.listDirStream" | "sftp.download" | "system.localTraceStop" | "ssh.write", Member>;
  members["ssh.write"] = (...args) => {
    const [sessionId, text, isAnswer] = args as unknown[] as [string, string, boolean?];
    for (let start = 0; start < text.length; ) {
      let end = start + longestWrite;
      // With a limit of 4, "abc😀d" would be cut inside the emoji, so "abc" goes first and "😀d"
      // next. The limit must be at least 2, or a piece could be empty and the loop would not
      // advance. An empty text sends nothing.
      if (/[\uD800-\uDBFF]/.test(text[end - 1] ?? "")) end -= 1; // both halves of a character go together
      write(...([sessionId, text.slice(start, end), isAnswer] as never[]));
      start = end;
    }
  };
  members["sftp.listDirStream"] = async (...args: unknown[]) => {
    const [, directory, requestId, onBatch] = args as [string, string, string, (entries: RemoteFileEntry[]) => void];
    const toEntry = (row: EntryRow): RemoteFileEntry => {
      const [name, type, size, sizeFormatted, modifiedAt, modifiedAtFormatted, permissions, owner, group, target] = row;
      // The root directory already ends with a slash: "/" and "etc" give "/etc", while "/home" and
      // "a" give "/home/a".
      const path = directory.endsWith("/") ? directory + name : `${directory}/${name}`;
      const entry = {
        name,
        path,
        type,
        size,
        sizeFormatted,
        modifiedAt,
        modifiedAtFormatted,
        permissions,
        owner,
        group,
      };
      // Without a target the entry has no such key at all.
      return target === undefined ? entry : { ...entry, target };
    };
    // Listening starts before the request is sent, so that no early batch is missed. Batches of
    // all listings share this channel, hence the comparison of ids.
    const stopListening = listen("sftp:list-stream-batch", (batch) => {
      const { requestId: batchId, rows } = batch as ListStreamBatch;
      if (batchId === requestId) onBatch(rows.map(toEntry));
    });
    try {
      return await listDirStream(...(args as never[]));
    } finally {
      // This also runs when the listing fails, so no listener is left behind.
      stopListening();
    }
  };
  members["sftp.download"] = (...args: unknown[]) => {
    const [sessionId, remotePath, localPath, transferId, isDirectory, packed, ...rest] = args;
    // Left out in the middle, they would arrive as null, which the core refuses.
    const sent = [sessionId, remotePath, localPath, transferId, Boolean(isDirectory), Boolean(packed), ...rest];
    return download(...(sent as never[]));
  };
  members["system.localTraceStop"] = (...args) => {
    (stopTrace(...args) as Promise<unknown>).catch(() => {}); // the trace has ended either way
  };
  members["system.getPathForFile"] = (file: File) => port.pathForFile(file);
  members["system.getPlatform"] = () => platform;
}

/** Makes `sftp.rename` the member `rename` of `zyravik.sftp`. */
function publishMembers(members: Members): void {
  const zyravik: Record<string, Member | Record<string, Member>> = {};
  for (const [path, member] of Object.entries(members)) {
    const [group = path, name] = path.split(".");
    // A path without a dot has no `name` and becomes a direct member of `zyravik`.
    if (name) zyravik[group] = { ...(zyravik[group] as Record<string, Member>), [name]: member };
    else zyravik[group] = member;
  }
  // The property is neither writable nor configurable, and both levels are frozen, so page code
  // cannot replace a member. Defining it a second time in the same page would throw.
  Object.defineProperty(globalThis, "zyravik", {
    enumerable: true,
    value: Object.freeze(
      Object.fromEntries(Object.entries(zyravik).map(([name, group]) => [name, Object.freeze(group)])),
    ),
  });
}

/** The function that gives every page its `zyravik` object, as text for the desktop to run there. */
export const bridgeScript = `(port) => {
  const wire = (${connectPort})(port, ${JSON.stringify(ANNOUNCED_EVENTS)}, ${JSON.stringify(FLOOD_EVENT)});
  const members = (${createMembers})(wire, ${JSON.stringify(MEMBER_ROWS)});
  (${replaceMembers})(members, port, wire, ${LONGEST_TERMINAL_INPUT}, ${JSON.stringify(process.platform)});
  (${passLongTexts})(members, wire.listen, ${TEXT_PART_LENGTH});
  (${publishMembers})(members);
}`;
