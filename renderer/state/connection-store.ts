import { create } from "zustand";
import { type SavedConnectionSlice, savedConnectionSlice } from "./saved-connections.ts";
import { type SessionSlice, sessionSlice } from "./sessions.ts";
import { sessionInFront, type TabSlice, tabSlice } from "./tabs.ts";

export type ConnectionState = SavedConnectionSlice & SessionSlice & TabSlice;

/** The saved connections as this window last read them, its sessions and its tabs. */
export const useConnectionStore = create<ConnectionState>()((...store) => ({
  ...savedConnectionSlice(...store),
  ...sessionSlice(...store),
  ...tabSlice(...store),
}));

export function connectedSessionInFront(state = useConnectionStore.getState()): string | undefined {
  const sessionId = sessionInFront(state);
  return sessionId && state.sessions.get(sessionId)?.status === "connected" ? sessionId : undefined;
}
