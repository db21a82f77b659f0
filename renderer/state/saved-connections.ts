import type { StateCreator } from "zustand";
import type { ConnectionConfig, ConnectionFolder } from "../../bridge/records/connections.ts";
import type { ConnectionState } from "./connection-store.ts";
import { keepIfEqual } from "./keep-if-equal.ts";

export interface SavedConnectionSlice {
  connections: ConnectionConfig[];
  folders: ConnectionFolder[];
  /** The folders shown open in the connection tree; "root" stands for the top level. */
  expandedFolderIds: string[];
  /** Reads connections and folders from the core; rejects, and changes nothing, when that fails. */
  loadConnections(): Promise<void>;
  setConnections(connections: ConnectionConfig[]): void;
  setFolders(folders: ConnectionFolder[]): void;
  addConnection(connection: ConnectionConfig): void;
  updateConnection(connection: ConnectionConfig): void;
  removeConnection(id: string): void;
  setExpandedFolderIds(ids: string[]): void;
  toggleExpandedFolder(id: string): void;
}

export const savedConnectionSlice: StateCreator<ConnectionState, [], [], SavedConnectionSlice> = (set, get) => ({
  connections: [],
  folders: [],
  expandedFolderIds: ["root"],
  loadConnections: async () => {
    const { store } = window.zyravik;
    const before = get();
    const [connections, folders] = await Promise.all([store.getConnections(), store.getFolders()]);
    const now = get();
    // The user changed something while the lists were on their way, so they may lack it.
    if (now.connections !== before.connections || now.folders !== before.folders) return now.loadConnections();
    set({ connections: keepIfEqual(now.connections, connections), folders: keepIfEqual(now.folders, folders) });
  },
  setConnections: (connections) => set({ connections }),
  setFolders: (folders) => set({ folders }),
  addConnection: (connection) => set(({ connections }) => ({ connections: [...connections, connection] })),
  updateConnection: (connection) => {
    const { connections } = get();
    if (!connections.some(({ id }) => id === connection.id)) return;
    const updated = { ...connection, updatedAt: Date.now() };
    set({ connections: connections.map((listed) => (listed.id === connection.id ? updated : listed)) });
  },
  removeConnection: (id) =>
    set(({ connections }) => ({ connections: connections.filter((connection) => connection.id !== id) })),
  setExpandedFolderIds: (expandedFolderIds) => set({ expandedFolderIds }),
  toggleExpandedFolder: (id) =>
    set(({ expandedFolderIds: ids }) => ({
      expandedFolderIds: ids.includes(id) ? ids.filter((expanded) => expanded !== id) : [...ids, id],
    })),
});
