import { useAppStore } from "../state/app-store.ts";
import { connectedSessionInFront, useConnectionStore } from "../state/connection-store.ts";
import { NONE } from "../state/remote-files.ts";
import { useSftpStore } from "../state/sftp-store.ts";
import { sessionInFront } from "../state/tabs.ts";

/** The session whose files the panel shows: that of the active tab. */
export const getActiveSessionId = (): string | undefined => sessionInFront(useConnectionStore.getState());
export const useActiveSessionId = (): string | undefined => useConnectionStore(sessionInFront);

/** Returns undefined while the session is not connected. */
export const useConnectedSessionId = (): string | undefined => useConnectionStore(connectedSessionInFront);

export const isConnected = (sessionId: string): boolean =>
  useConnectionStore.getState().sessions.get(sessionId)?.status === "connected";

/** The directory shown for a session; until it has one, the directory that the settings start in. */
export function getCurrentPath(sessionId: string): string {
  const path = useSftpStore.getState().currentPaths.get(sessionId);
  return path ?? (useAppStore.getState().settings?.sftp.defaultRemotePath || "/");
}

export function useCurrentPath(sessionId: string): string {
  const path = useSftpStore((state) => state.currentPaths.get(sessionId));
  const defaultPath = useAppStore((state) => state.settings?.sftp.defaultRemotePath);
  return path ?? (defaultPath || "/");
}

export const getSelectedPaths = (sessionId: string): readonly string[] =>
  useSftpStore.getState().selectedFiles.get(sessionId) ?? NONE;

export const useSelectedPaths = (sessionId: string): readonly string[] =>
  useSftpStore((state) => state.selectedFiles.get(sessionId) ?? NONE);
