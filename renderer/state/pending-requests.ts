import type { PendingRequest } from "../../bridge/records/server-work.ts";
import { generateId } from "./generate-id.ts";
import { untilMoveEnds } from "./leaving-sessions.ts";
import { logFailure } from "./page-log.ts";
import { onSessionReleased } from "./session-lifecycle.ts";

/** What the user has asked for and the core cannot do alone. Most of it is looked up and asked about first. */
export type Request =
  | { kind: "paste"; sources: readonly string[]; directory: string; isMove: boolean }
  | { kind: "upload"; files: readonly { localPath: string; name: string }[]; directory: string }
  | { kind: "download"; paths: readonly string[]; isPacked: boolean }
  /** To be opened with another program when its transfer has completed. */
  | { kind: "open"; transferId: string; localPath: string };

type RequestOf<Kind extends Request["kind"]> = Extract<Request, { kind: Kind }>;
type Begin<Kind extends Request["kind"]> = (sessionId: string, request: RequestOf<Kind>) => Promise<unknown>;

const beginnings: { [Kind in Request["kind"]]?: Begin<Kind> } = {};

/** Says how a page begins again with what another one was preparing when it lost the session. */
export function defineRequest<Kind extends Request["kind"]>(kind: Kind, begin: Begin<Kind>): void {
  Object.assign(beginnings, { [kind]: begin });
}

/** What this page prepares, by an id. The core keeps a copy for the next page. */
const pending = new Map<string, { sessionId: string; request: Request }>();

function sendPending(sessionId: string): void {
  const own = [...pending].filter(([, one]) => one.sessionId === sessionId);
  window.zyravik.sftp.keepPending(
    sessionId,
    own.map(([id, { request }]) => ({ id, request })),
  );
}

/**
 * Looks up and asks all that has to be known before a request can be carried out. Returns undefined if another page has
 * got the session meanwhile: that one begins with the request again. `isHere` tells whether it is worth going on.
 */
export async function whilePending<Result>(
  sessionId: string,
  request: Request,
  prepare: (isHere: () => Promise<boolean>) => Promise<Result>,
): Promise<Result | undefined> {
  const id = generateId();
  pending.set(id, { sessionId, request });
  sendPending(sessionId);
  const isHere = async () => {
    await untilMoveEnds(sessionId);
    return pending.has(id);
  };
  try {
    const result = await prepare(isHere);
    return (await isHere()) ? result : undefined;
  } catch (error) {
    if (await isHere()) throw error;
    return undefined;
  } finally {
    if (pending.delete(id)) sendPending(sessionId);
  }
}

/** For whatever the user takes back before it has begun, so that the next page does not begin with it either. */
export function revisePending<Kind extends Request["kind"]>(
  kind: Kind,
  revise: (sessionId: string, request: RequestOf<Kind>) => RequestOf<Kind>,
): void {
  const own = [...pending].filter(([, { request }]) => request.kind === kind);
  for (const [id, { sessionId, request }] of own) {
    pending.set(id, { sessionId, request: revise(sessionId, request as RequestOf<Kind>) });
  }
  for (const sessionId of new Set(own.map(([, one]) => one.sessionId))) sendPending(sessionId);
}

onSessionReleased((sessionId) => {
  for (const [id, one] of pending) if (one.sessionId === sessionId) pending.delete(id);
});

const takenOver = new Set<string>();

/** Begins with what the page before was preparing. The core may tell of it more than once. */
export function takeOverRequests(sessionId: string, requests: readonly PendingRequest[]): void {
  const unknown = requests.filter(({ id }) => !pending.has(id) && !takenOver.has(id));
  if (unknown.length === 0) return;
  for (const { id, request } of unknown) {
    takenOver.add(id);
    const { kind } = request as Request;
    beginnings[kind]?.(sessionId, request as never).catch((error) => logFailure("sftp", error));
  }
  sendPending(sessionId);
}
