import type { StateCreator } from "zustand";
import type { ConnectionConfig, ConnectionFolder, ConnectionLibrary } from "../../bridge/records/connections.ts";
import type { ConnectionState } from "./connection-store.ts";
import { keepIfEqual } from "./keep-if-equal.ts";
import { startContent } from "./start-content.ts";
import { storeLibrary } from "./store-library.ts";

/**
 * Works out the library that is wanted from the one that is there; nothing when there is nothing to change. It is asked
 * more than once, so it answers the same to the same library.
 */
export type LibraryChange = (library: ConnectionLibrary) => ConnectionLibrary | undefined;

export interface SavedConnectionSlice {
  connections: ConnectionConfig[];
  folders: ConnectionFolder[];
  /** The folders shown open in the connection tree; "root" stands for the top level. */
  expandedFolderIds: string[];
  /** Reads connections and folders from the core; rejects, and changes nothing, when that fails. */
  loadConnections(): Promise<void>;
  /**
   * Changes connections and folders, on the page at once and then in the store. Other windows may have changed them
   * meanwhile, so the change is worked out once more on what is stored. Returns whether there was anything to change.
   * Rejects when it can't be stored; the page then shows the library as it was.
   */
  changeLibrary(change: LibraryChange): Promise<boolean>;
  /** Changes these fields of a connection; false when it has been deleted meanwhile. */
  changeConnection(id: string, change: (current: ConnectionConfig) => Partial<ConnectionConfig>): Promise<boolean>;
  /** Moves a connection to the trash. */
  deleteConnection(id: string): Promise<void>;
  /** Has the core change the library by a request of its own, and shows what came of it. */
  changeInCore(request: () => Promise<void>): Promise<void>;
  setExpandedFolderIds(ids: string[]): void;
  toggleExpandedFolder(id: string): void;
}

export const savedConnectionSlice: StateCreator<ConnectionState, [], [], SavedConnectionSlice> = (set, get) => {
  /** Shown already, but not stored yet; in the order in which they were made. */
  const changesInFlight = new Set<LibraryChange>();
  let lastTask: Promise<unknown> = Promise.resolve();

  /** Runs requests about the library one after another, so that what is shown last is also what was read last. */
  function inTurn<Result>(task: () => Promise<Result>): Promise<Result> {
    const result = lastTask.then(task);
    lastTask = result.catch(() => {}); // the caller handles the failure
    return result;
  }

  async function read(): Promise<ConnectionLibrary> {
    const { store } = window.zyravik;
    const [connections, folders] = await Promise.all([store.getConnections(), store.getFolders()]);
    return { connections, folders };
  }

  function show(stored: ConnectionLibrary): void {
    let library = stored;
    for (const change of changesInFlight) library = change(library) ?? library;
    const { connections, folders } = get();
    set({
      connections: keepIfEqual(connections, library.connections),
      folders: keepIfEqual(folders, library.folders),
    });
  }

  return {
    connections: startContent?.connections ?? [],
    folders: startContent?.folders ?? [],
    expandedFolderIds: ["root"],
    loadConnections: () => inTurn(async () => show(await read())),
    changeLibrary: (change) => {
      const { connections, folders } = get();
      const former = { connections, folders };
      const expected = change(former);
      if (expected) set(expected);
      changesInFlight.add(change);
      return inTurn(async () => {
        try {
          const before = await read();
          const after = change(before);
          if (after) await storeLibrary(before, after);
          changesInFlight.delete(change);
          show(after ?? before);
          return after !== undefined;
        } catch (error) {
          changesInFlight.delete(change);
          // A part of it may be stored.
          show(await read().catch(() => former));
          throw error;
        }
      });
    },
    changeConnection: (id, change) =>
      get().changeLibrary(({ connections, folders }) => {
        const current = connections.find((connection) => connection.id === id);
        if (!current) return undefined;
        const changed = { ...current, ...change(current) };
        return {
          connections: connections.map((connection) => (connection === current ? changed : connection)),
          folders,
        };
      }),
    deleteConnection: (id) =>
      inTurn(async () => {
        await window.zyravik.store.deleteConnection(id);
        set(({ connections }) => ({ connections: connections.filter((connection) => connection.id !== id) }));
      }),
    changeInCore: (request) =>
      inTurn(async () => {
        await request();
        show(await read());
      }),
    setExpandedFolderIds: (expandedFolderIds) => set({ expandedFolderIds }),
    toggleExpandedFolder: (id) =>
      set(({ expandedFolderIds: ids }) => ({
        expandedFolderIds: ids.includes(id) ? ids.filter((expanded) => expanded !== id) : [...ids, id],
      })),
  };
};
