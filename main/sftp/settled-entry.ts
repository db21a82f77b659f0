import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import { requireRemotePathInfo } from "./path-info.ts";
import { untilIdle } from "./remote-changes.ts";

/** What lies at a path after a lost link, when the repairs have completed or undone what was begun there. */
export async function settledEntry(sessionId: string, path: string): Promise<RemoteFileEntry | undefined> {
  await requireRemotePathInfo(sessionId, path); // The repairs of a new link have begun by then.
  await untilIdle(sessionId, path);
  const info = await requireRemotePathInfo(sessionId, path);
  return info.kind === "missing" ? undefined : info.entry;
}
