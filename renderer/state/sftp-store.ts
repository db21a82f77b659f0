import { create } from "zustand";
import { useAppStore } from "./app-store.ts";
import { type DirectoryFollowingSlice, directoryFollowingSlice } from "./directory-following.ts";
import { type FileColumnsSlice, fileColumnsSlice } from "./file-columns.ts";
import { withoutKey, withoutKeys } from "./map-updates.ts";
import { isKeyOfSession, type RemoteFilesSlice, remoteFilesSlice } from "./remote-files.ts";
import { onLinkLost, onSessionReleased } from "./session-lifecycle.ts";
import { type TransferSlice, transferSlice } from "./transfers.ts";

export interface SftpState extends DirectoryFollowingSlice, RemoteFilesSlice, FileColumnsSlice, TransferSlice {
  /** Forgets what is kept of a session whose files can no longer be reached, but not which directory it is in. */
  clearSessionData(sessionId: string): void;
}

/** What the file manager of this window shows, and what the terminal tells it. */
export const useSftpStore = create<SftpState>()((...store) => {
  const [set, get] = store;
  return {
    ...directoryFollowingSlice(...store),
    ...remoteFilesSlice(...store),
    ...fileColumnsSlice(...store),
    ...transferSlice(...store),
    clearSessionData: (sessionId) => {
      const state = get();
      const isOfSession = (key: string) => isKeyOfSession(sessionId, key);
      set({
        syncPaths: withoutKey(state.syncPaths, sessionId),
        selectedFiles: withoutKey(state.selectedFiles, sessionId),
        cutPaths: withoutKey(state.cutPaths, sessionId),
        copyPaths: withoutKey(state.copyPaths, sessionId),
        fileCache: withoutKeys(state.fileCache, isOfSession),
        incompleteListings: new Set([...state.incompleteListings].filter((key) => !isOfSession(key))),
      });
    },
  };
});

onLinkLost((sessionId) => {
  const { cutPaths, copyPaths, clearSessionData } = useSftpStore.getState();
  clearSessionData(sessionId);
  // What was cut or copied can still be pasted when the link is back, also after a paste that was cut off.
  useSftpStore.setState({ cutPaths, copyPaths });
});
onSessionReleased((sessionId) => {
  useSftpStore.getState().clearSessionData(sessionId);
  useSftpStore.setState(({ currentPaths }) => ({ currentPaths: withoutKey(currentPaths, sessionId) }));
});

// The bookmarks are kept in the settings, whether those are loaded, changed here or in another window, or imported.
useAppStore.subscribe(({ settings }, before) => {
  const bookmarks = settings?.sftp.bookmarks;
  if (bookmarks !== before.settings?.sftp.bookmarks) useSftpStore.getState().setBookmarks(bookmarks ?? {});
});
