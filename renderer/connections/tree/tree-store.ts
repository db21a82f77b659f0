import { createStore, type StoreApi } from "zustand";
import { useConnectionStore } from "../../state/connection-store.ts";
import type { DropPlace } from "./drop-place.ts";
import { openFolder } from "./open-folder.ts";
import { notifyDropRejected } from "./tree-actions.ts";
import { getConnectionFolderDepth, MAX_FOLDER_DEPTH, type TreeNodeRef } from "./tree-order.ts";

/** The one name that is being typed into the tree. */
export type NameEdit = TreeNodeRef | NewFolderPlace;

export interface NewFolderPlace {
  kind: "new-folder";
  /** None for the top level. */
  parentId: string | undefined;
  /** The connection after which the folder goes; otherwise it goes to the end. */
  anchorId: string | undefined;
}

export interface TreeMenuPlace {
  x: number;
  y: number;
  /** None for the menu of the empty area. */
  node?: TreeNodeRef;
}

export type BatchAction = "batchConnect" | "batchDisconnect" | "batchDelete";

/** What one shown tree holds beside the library itself. */
export interface TreeView {
  /** The connection chosen last, which may have been taken out of the selection again. */
  selectedId: string | undefined;
  selectedIds: ReadonlySet<string>;
  /** Where a range begins. */
  lastClickedId: string | undefined;
  selectedFolderId: string | undefined;
  menu: TreeMenuPlace | undefined;
  nameEdit: NameEdit | undefined;
  dragged: readonly TreeNodeRef[];
  dropPlace: DropPlace | undefined;
  /** The running action on several connections. Another selection does not stop it. */
  batchAction: BatchAction | undefined;

  selectConnection(id: string): void;
  /** Adds the connection to the selection, or takes it out. */
  toggleConnection(id: string): void;
  /** Selects from where the last click was to here, out of the connections that are shown. */
  selectRange(id: string, shownIds: readonly string[]): void;
  selectFolder(id: string | undefined): void;
  /** Begins a folder in another one or at the top level, unless it would lie too deep. */
  startNewFolder(parentId?: string, anchorId?: string): void;
}

export type Tree = StoreApi<TreeView>;

export const createTree = (): Tree =>
  createStore<TreeView>()((set, get) => ({
    selectedId: undefined,
    selectedIds: new Set(),
    lastClickedId: undefined,
    selectedFolderId: undefined,
    menu: undefined,
    nameEdit: undefined,
    dragged: [],
    dropPlace: undefined,
    batchAction: undefined,

    selectConnection: (id) =>
      set({ selectedId: id, selectedIds: new Set([id]), lastClickedId: id, selectedFolderId: undefined }),
    toggleConnection: (id) => {
      const selectedIds = new Set(get().selectedIds);
      if (!selectedIds.delete(id)) selectedIds.add(id);
      set({ selectedId: id, selectedIds, lastClickedId: id, selectedFolderId: undefined });
    },
    selectRange: (id, shownIds) => {
      const { lastClickedId = "", selectConnection } = get();
      const places = [shownIds.indexOf(lastClickedId), shownIds.indexOf(id)];
      const [from = -1, to = -1] = places.sort((one, other) => one - other);
      if (from < 0) return selectConnection(id);
      set({ selectedId: id, selectedIds: new Set(shownIds.slice(from, to + 1)), selectedFolderId: undefined });
    },
    selectFolder: (selectedFolderId) =>
      set({ selectedId: undefined, selectedIds: new Set(), lastClickedId: undefined, selectedFolderId }),
    startNewFolder: (parentId, anchorId) => {
      const { folders } = useConnectionStore.getState();
      // The folder may have been deleted since it was selected.
      const parent = folders.find(({ id }) => id === parentId)?.id;
      if (getConnectionFolderDepth(folders, parent) >= MAX_FOLDER_DEPTH) {
        return notifyDropRejected("max-depth");
      }
      openFolder(parent);
      set({ nameEdit: { kind: "new-folder", parentId: parent, anchorId } });
    },
  }));
