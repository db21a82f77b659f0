/*
 * Puts the connection tree together: column heads or batch bar, search result, rows, empty states,
 * context menu and the dialog for deleting a folder. Records and open folders come from the
 * connection store, while selection, menu and name edit live in the `tree` store. `useRows` joins
 * both with the query into one flat list of rows, which the list, the row handlers and the drag
 * handlers all share. An effect then trims the selection to those rows. What lies outside the
 * tree, such as opening forms or refreshing the trash, is passed on to `owner`.
 */
import { CircleAlert, Server } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import type { ConnectionConfig, ConnectionFolder } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { ContentState } from "../../kit/content-state.tsx";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useText } from "../../texts/index.ts";
import { useConnectFromLibrary, useFreshLibrary } from "../use-library.ts";
import { BatchBar } from "./batch-bar.tsx";
import { DeleteFolderDialog } from "./delete-folder-dialog.tsx";
import { dragHandlers } from "./drag-handlers.ts";
import { connectionIdsOf, rowHandlers } from "./row-handlers.ts";
import { TreeList } from "./tree-list.tsx";
import { TreeMenu } from "./tree-menu.tsx";
import { sortContainers } from "./tree-order.ts";
import { listRows } from "./tree-rows.ts";
import { searchTree } from "./tree-search.ts";
import type { Tree } from "./tree-store.ts";
import "./connection-tree.css";

/** What the tree asks of the dialog that shows it. */
export interface TreeOwner {
  /** The tab that a new session takes over. */
  targetTabId: string | undefined;
  onAfterConnect(): void;
  onRequestNewConnection(folderId?: string, anchorId?: string): void;
  /** As the tree's own `startNewFolder`, with the whole tree in view. */
  onRequestNewFolder(parentId?: string, anchorId?: string): void;
  onRequestEditConnection(connection: ConnectionConfig): void;
  /**
   * Called after a batch deletion and after a folder was deleted, as the tree itself keeps no list
   * of the trash.
   */
  onTrashChange(): void;
}

interface ConnectionTreeProps {
  tree: Tree;
  searchQuery: string;
  owner: TreeOwner;
}

/** The saved connections in their folders. */
export function ConnectionTree({ tree, searchQuery, owner }: ConnectionTreeProps) {
  const t = useText();
  const { isLoaded, failure } = useFreshLibrary();
  const { rows, found } = useRows(tree, searchQuery);
  // With a, b and c selected and only a and c in the rows, the selection becomes a and c. The
  // subset test comes first because an intersection is always a new set, which would notify the
  // subscribers even when nothing was hidden.
  useEffect(() => {
    const shown = new Set(connectionIdsOf(rows));
    // What a search or a closed folder hides could otherwise be deleted without being seen.
    if (!tree.getState().selectedIds.isSubsetOf(shown))
      tree.setState(({ selectedIds }) => ({ selectedIds: selectedIds.intersection(shown) }));
  }, [tree, rows]);
  // Subscribes to the number alone, so exchanging one selected connection for another doesn't
  // render the whole tree again.
  const selectedCount = useStore(tree, ({ selectedIds }) => selectedIds.size);
  const menu = useStore(tree, (view) => view.menu);
  // Held here and not in the menu, so the dialog stays open once the menu that asked for it is
  // gone.
  const [folderToDelete, setFolderToDelete] = useState<ConnectionFolder>();
  // The batch bar gets `handleConnect` because it counts and reports failures itself; rows and
  // menu get `connectAndNotify`.
  const { handleConnect, connectAndNotify } = useConnectFromLibrary(owner);

  // The bar replaces the column heads from two selected connections on; a single one leaves the
  // heads in place. Both empty states require that no search is active, since a search without
  // results has its own line. The menu's key is its position, so opening it at another point
  // mounts a new menu instead of reusing the state of the old one.
  return (
    <>
      <div
        role="none"
        className="connection-tree"
        {...rowHandlers(tree, rows, connectAndNotify)}
        {...dragHandlers(tree, rows)}
      >
        {selectedCount > 1 ? (
          <BatchBar tree={tree} count={selectedCount} owner={owner} connect={handleConnect} />
        ) : (
          <div className="connection-tree__head" aria-hidden="true">
            <span>{t("connectionTree.columnName")}</span>
            <span>{t("connectionTree.columnHost")}</span>
            <span className="tree-row__port">{t("connectionTree.columnPort")}</span>
            <span>{t("connectionTree.columnUsername")}</span>
          </div>
        )}
        {found && (
          <p className="connection-tree__found" role="status">
            {rows.length > 0 ? t("connectionTree.foundResults", { count: found.count }) : t("connectionTree.noMatch")}
          </p>
        )}
        <TreeList tree={tree} rows={rows} searchQuery={searchQuery} />
        {failure && !found && rows.length === 0 && (
          <div className="connection-tree__empty">
            <ContentState icon={CircleAlert} title={failure} />
          </div>
        )}
        {isLoaded && !found && rows.length === 0 && (
          <div className="connection-tree__empty">
            <ContentState icon={Server} title={t("connectionTree.noConnections")} />
            <Button variant="secondary" onClick={() => owner.onRequestNewConnection(tree.getState().selectedFolderId)}>
              {t("connectionTree.newConnection")}
            </Button>
          </div>
        )}
      </div>
      {menu && (
        <TreeMenu
          key={`${menu.x} ${menu.y}`}
          tree={tree}
          place={menu}
          owner={owner}
          connect={connectAndNotify}
          onDeleteFolder={setFolderToDelete}
        />
      )}
      {folderToDelete && (
        <DeleteFolderDialog
          folder={folderToDelete}
          onClose={() => setFolderToDelete(undefined)}
          onDeleted={owner.onTrashChange}
        />
      )}
    </>
  );
}

function useRows(tree: Tree, searchQuery: string) {
  // Each selector returns a value that the store already holds. One selector that built a new
  // object from all three would look changed on every update of the store.
  const connections = useConnectionStore((state) => state.connections);
  const folders = useConnectionStore((state) => state.folders);
  const expandedFolderIds = useConnectionStore((state) => state.expandedFolderIds);
  const nameEdit = useStore(tree, (view) => view.nameEdit);
  // Sorting depends on the records alone, so typing a query or opening a folder reuses the sorted
  // containers.
  const containers = useMemo(() => sortContainers({ connections, folders }), [connections, folders]);
  // Undefined means that no search is active, which differs from a search that found nothing: the
  // component shows its result line only when `found` is set.
  const found = useMemo(
    () => (searchQuery ? searchTree({ connections, folders }, searchQuery) : undefined),
    [connections, folders, searchQuery],
  );
  // The effect that trims the selection depends on the identity of `rows`; without the memo it
  // would run after every render.
  const rows = useMemo(
    () => listRows(containers, { openFolderIds: new Set(expandedFolderIds), found, nameEdit }),
    [containers, expandedFolderIds, found, nameEdit],
  );
  return { rows, found };
}
