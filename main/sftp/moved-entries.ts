import { IPC_CHANNELS } from "../../bridge/catalogue.ts";
import { sessionAccess } from "../ipc/access.ts";
import { sendToPage } from "../ipc/pages.ts";
import { pathInfo } from "./path-info.ts";
import { isOnSameServer, moveRepairs } from "./repairs.ts";

type MoveListener = (sessionId: string, oldPath: string, newPath: string) => void;
let listener: MoveListener = () => {};

/** Sets who has the stopped uploads follow. */
export const onEntryMoved = (newListener: MoveListener): void => {
  listener = newListener;
};

/**
 * Has all follow that names the entry or something in it: repairs, stopped uploads, and any window's open documents. The
 * `remark` of a move may say that something is left, as after one to another disk. Then all that is staged has stayed.
 */
export async function announceMove(
  movingSessionId: string,
  oldPath: string,
  newPath: string,
  remark?: string,
): Promise<void> {
  if (remark === undefined || (await pathInfo(movingSessionId, oldPath)).kind === "missing") {
    moveRepairs(movingSessionId, oldPath, newPath);
    listener(movingSessionId, oldPath, newPath);
  }
  for (const [sessionId, windowId] of sessionAccess.owners) {
    if (!isOnSameServer({ sessionId: movingSessionId }, sessionId)) continue;
    sendToPage(windowId, IPC_CHANNELS.SFTP_ENTRY_MOVED, sessionId, oldPath, newPath);
  }
}
