import type { StateCreator } from "zustand";
import type { ConnectionConfig } from "../../bridge/records/connections.ts";
import type { AppState } from "./app-store.ts";
import type { ProcessInfo } from "./process-info.ts";

/** The large dialogs, one of which is open at a time. */
export type DialogId =
  | "connection"
  | "connection-manager"
  | "settings"
  | "settings-terminal"
  | "about"
  | "suggestion"
  | "tunnels"
  | "process-manager"
  | "system-info"
  | "network-monitor"
  | "ping-monitor"
  | "ip-detail";

export interface DialogSlice {
  activeDialog: DialogId | null;
  /** What the connection editor opens with; none for a new connection. */
  editConnection: ConnectionConfig | null;
  pingTarget: string;
  pingAutoStart: boolean;
  pingInitialTab: "ping" | "trace";
  ipDetailTarget: string;
  /** The session whose terminal shows the find bar. */
  findBarSessionId: string | null;
  detailProcess: ProcessInfo | null;
  detailProcessSessionId: string | null;
  processDetailOpen: boolean;
  /** Every change makes the process manager poll the open process detail. */
  processListNonce: number;
  /** Closes the open dialog and forgets what it was opened with, so that the next one starts clean. */
  closeDialog(): void;
  openFindBar(sessionId: string): void;
  closeFindBar(): void;
  setDetailProcess(process: ProcessInfo, sessionId?: string): void;
  setProcessDetailOpen(isOpen: boolean): void;
  bumpProcessListNonce(): void;
}

export const dialogSlice: StateCreator<AppState, [], [], DialogSlice> = (set) => ({
  activeDialog: null,
  editConnection: null,
  pingTarget: "",
  pingAutoStart: false,
  pingInitialTab: "ping",
  ipDetailTarget: "",
  findBarSessionId: null,
  detailProcess: null,
  detailProcessSessionId: null,
  processDetailOpen: false,
  processListNonce: 0,
  closeDialog: () => set({ activeDialog: null, editConnection: null, pingAutoStart: false, processDetailOpen: false }),
  openFindBar: (findBarSessionId) => set({ findBarSessionId }),
  closeFindBar: () => set({ findBarSessionId: null }),
  setDetailProcess: (detailProcess, sessionId) => set({ detailProcess, detailProcessSessionId: sessionId ?? null }),
  setProcessDetailOpen: (processDetailOpen) => set({ processDetailOpen }),
  bumpProcessListNonce: () => set(({ processListNonce }) => ({ processListNonce: processListNonce + 1 })),
});
