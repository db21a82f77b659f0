import { create } from "zustand";
import { type DirectoryFollowingSlice, directoryFollowingSlice } from "./directory-following.ts";
import { onLinkLost, onSessionReleased } from "./session-lifecycle.ts";
import { type TransferSlice, transferSlice } from "./transfers.ts";

export interface SftpState extends DirectoryFollowingSlice, TransferSlice {
  /** Forgets what is kept of a session whose files can no longer be reached. */
  clearSessionData(sessionId: string): void;
}

/** What the file manager of this window shows, and what the terminal tells it. */
export const useSftpStore = create<SftpState>()((...store) => {
  const [set, get] = store;
  return {
    ...directoryFollowingSlice(...store),
    ...transferSlice(),
    clearSessionData: (sessionId) => {
      const { currentPaths, syncPaths } = get();
      set({ currentPaths: without(currentPaths, sessionId), syncPaths: without(syncPaths, sessionId) });
    },
  };
});

onLinkLost(useSftpStore.getState().clearSessionData);
onSessionReleased(useSftpStore.getState().clearSessionData);

/** The same map when it has no such key, so that nothing is drawn anew. */
function without<Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> {
  if (!map.has(key)) return map;
  const remaining = new Map(map);
  remaining.delete(key);
  return remaining;
}
