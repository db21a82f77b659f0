import type { StateCreator } from "zustand";
import type { SftpState } from "./sftp-store.ts";

export interface DirectoryFollowingSlice {
  /** The directory that the file manager shows, by session id. */
  currentPaths: ReadonlyMap<string, string>;
  /** The directory that the session's terminal was last seen to enter; the file manager opens each new one. */
  syncPaths: ReadonlyMap<string, string>;
  /** Whether the file manager follows the terminal. */
  syncEnabled: boolean;
  setCurrentPath(sessionId: string, path: string): void;
  setSyncPath(sessionId: string, path: string): void;
  toggleSync(): void;
}

export const directoryFollowingSlice: StateCreator<SftpState, [], [], DirectoryFollowingSlice> = (set, get) => ({
  currentPaths: new Map(),
  syncPaths: new Map(),
  syncEnabled: true,
  setCurrentPath: (sessionId, path) => {
    const { currentPaths } = get();
    if (currentPaths.get(sessionId) !== path) set({ currentPaths: new Map(currentPaths).set(sessionId, path) });
  },
  setSyncPath: (sessionId, path) => {
    const { syncPaths } = get();
    if (syncPaths.get(sessionId) !== path) set({ syncPaths: new Map(syncPaths).set(sessionId, path) });
  },
  toggleSync: () => set(({ syncEnabled }) => ({ syncEnabled: !syncEnabled })),
});
