/*
 * Draws the context menu of the connection tree and starts the action chosen in it. The place kept
 * in the tree store names a node or nothing; TreeMenu looks that node up in the connection store
 * and shows the entries for a connection, a folder or the empty area. An Entry clears `menu` in
 * the tree store first and runs its action second. The actions call the owner, set `nameEdit` so
 * that a name can be typed in the tree, or run the async helpers at the end, which tell of failed
 * copies, deletions and disconnects in notifications.
 */
import type { ReactNode } from "react";
import type { ConnectionConfig, ConnectionFolder } from "../../../bridge/records/connections.ts";
import { ContextMenu, ContextMenuDivider, ContextMenuItem, keepInsideWindow } from "../../kit/context-menu.tsx";
import { mayDisconnect } from "../../sessions/running-tasks.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { copyText } from "../../state/copy-text.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { openDialog } from "../../state/open-dialog.ts";
import { runBatchAction } from "../../state/run-batch-action.ts";
import { type PlainTextKey, t, useText } from "../../texts/index.ts";
import { confirmDanger } from "../../transfers/questions.ts";
import type { TreeOwner } from "./connection-tree.tsx";
import { MoveToMenu } from "./move-to-menu.tsx";
import { cloneConnection, disconnect, sessionOf } from "./tree-actions.ts";
import {
  collectFolderConnections,
  collectNodesInDisplayOrder,
  getConnectionFolderDepth,
  MAX_FOLDER_DEPTH,
} from "./tree-order.ts";
import type { Tree, TreeMenuPlace } from "./tree-store.ts";

interface TreeMenuProps {
  tree: Tree;
  place: TreeMenuPlace;
  owner: TreeOwner;
  connect(connection: ConnectionConfig): Promise<void>;
  /**
   * Deleting a folder is handed to the parent, whereas a connection is deleted here, by `remove`.
   */
  onDeleteFolder(folder: ConnectionFolder): void;
}

/** The menu of a connection, of a folder, or of the space around them. */
export function TreeMenu({ place, ...menu }: TreeMenuProps) {
  const node = place.node;
  // The kind is compared before the id, because a folder and a connection may share an id. At most
  // one of the two lookups finds something.
  const connection = useConnectionStore(({ connections }) =>
    node?.kind === "connection" ? connections.find(({ id }) => id === node.id) : undefined,
  );
  const folder = useConnectionStore(({ folders }) =>
    node?.kind === "folder" ? folders.find(({ id }) => id === node.id) : undefined,
  );
  // If the record is deleted while its menu is open, neither lookup finds it and no empty menu is
  // left on the screen. Without a node the check lets the menu through, since that is the menu of
  // the empty area.
  if (node && !connection && !folder) return null;
  return (
    <ContextMenu
      ref={(element) => {
        // React calls this once the element is in the document, and with null when it is detached.
        if (element) keepInsideWindow(element);
      }}
      style={{ left: place.x, top: place.y }}
      onClose={() => menu.tree.setState({ menu: undefined })}
    >
      {connection && <ConnectionEntries {...menu} connection={connection} />}
      {folder && <FolderEntries {...menu} folder={folder} />}
      {!node && <EmptyAreaEntries {...menu} />}
    </ContextMenu>
  );
}

/**
 * The entries get the record that TreeMenu found, so they have no use for the place.
 */
type EntriesProps = Omit<TreeMenuProps, "place">;

interface EntryProps {
  tree: Tree;
  isDanger?: boolean;
  onChoose(): unknown;
  children: ReactNode;
}

/** The menu has closed and given the focus back before the action begins. */
function Entry({ tree, isDanger, onChoose, children }: EntryProps) {
  return (
    <ContextMenuItem
      className={isDanger ? "tree-context-menu-item--danger" : undefined}
      onClick={() => {
        tree.setState({ menu: undefined });
        // Nobody waits for the result, which may be a promise or an array of promises, so a
        // rejection is not reported from here.
        void onChoose();
      }}
    >
      {children}
    </ContextMenuItem>
  );
}

/**
 * The two "after" entries pass the folder of this connection and its id, which tells the owner
 * where the new node belongs. MoveToMenu is no Entry, so it gets its own callback to close the
 * menu.
 */
function ConnectionEntries({ tree, owner, connect, connection }: EntriesProps & { connection: ConnectionConfig }) {
  const t = useText();
  const { id, folderId, host } = connection;
  // The selector yields a boolean, so this subscription causes a new render only when the first
  // folder appears or the last one goes.
  const hasFolders = useConnectionStore(({ folders }) => folders.length > 0);
  // Takes only texts without parameters; FolderEntries needs a count in two of its labels and
  // therefore uses Entry directly.
  const entry = (text: PlainTextKey, onChoose: () => unknown, isDanger = false) => (
    <Entry tree={tree} isDanger={isDanger} onChoose={onChoose}>
      {t(text)}
    </Entry>
  );
  return (
    <>
      {entry("connectionTree.connect", () => connect(connection))}
      {entry("connectionTree.edit", () => owner.onRequestEditConnection(connection))}
      {entry("connectionTree.clone", () => cloneConnection(connection))}
      {entry("connectionTree.rename", () => tree.setState({ nameEdit: { kind: "connection", id } }))}
      <ContextMenuDivider />
      {entry("connectionTree.newConnectionAfter", () => owner.onRequestNewConnection(folderId, id))}
      {entry("connectionTree.newGroupAfter", () => owner.onRequestNewFolder(folderId, id))}
      <ContextMenuDivider />
      {entry("connectionTree.exportConfig", () =>
        copy(JSON.stringify(connection, null, 2), "connectionTree.copiedToClipboard"),
      )}
      {entry("connectionTree.copyAddress", () => copy(host, "connectionTree.addressCopied"))}
      {entry("connectionTree.pingMonitor", () => openDialog("ping-monitor", { pingTarget: host }))}
      <ContextMenuDivider />
      {hasFolders && (
        <>
          <MoveToMenu connectionId={id} onClose={() => tree.setState({ menu: undefined })} />
          <ContextMenuDivider />
        </>
      )}
      {entry("connectionTree.delete", () => remove(connection, owner), true)}
    </>
  );
}

/**
 * A subgroup is offered only while the folder lies above the deepest level. With MAX_FOLDER_DEPTH
 * at 3, a folder in the root has depth 1 and one inside it depth 2, so both get the entry; a
 * folder at depth 3 does not.
 */
function FolderEntries(props: EntriesProps & { folder: ConnectionFolder }) {
  const { tree, owner, connect, folder, onDeleteFolder } = props;
  const t = useText();
  const { id } = folder;
  // A snapshot taken while rendering, not a subscription. The count in the labels and both batch
  // actions use the same list, so they act on as many connections as the label says.
  const { connections, folders } = useConnectionStore.getState();
  // The filter keeps the order it is given, so the connections are first put in display order, and
  // connecting starts them from top to bottom. The flatMap drops the folders from that order.
  const inside = collectFolderConnections(
    folders,
    collectNodesInDisplayOrder({ connections, folders }).flatMap(({ kind, value }) =>
      kind === "connection" ? value : [],
    ),
    id,
  );
  const count = inside.length;
  return (
    <>
      <Entry tree={tree} onChoose={() => owner.onRequestNewConnection(id)}>
        {t("connectionTree.newConnection")}
      </Entry>
      <ContextMenuDivider />
      <Entry tree={tree} onChoose={() => inside.map(connect)}>
        {t("connectionTree.connectAllWithSubgroups", { count })}
      </Entry>
      <Entry tree={tree} onChoose={() => disconnectAll(inside)}>
        {t("connectionTree.disconnectAllWithSubgroups", { count })}
      </Entry>
      <ContextMenuDivider />
      <Entry tree={tree} onChoose={() => tree.setState({ nameEdit: { kind: "folder", id } })}>
        {t("connectionTree.rename")}
      </Entry>
      {getConnectionFolderDepth(folders, id) < MAX_FOLDER_DEPTH && (
        <Entry tree={tree} onChoose={() => owner.onRequestNewFolder(id)}>
          {t("connectionTree.newSubGroup")}
        </Entry>
      )}
      <ContextMenuDivider />
      <Entry tree={tree} isDanger onChoose={() => onDeleteFolder(folder)}>
        {t("connectionTree.delete")}
      </Entry>
    </>
  );
}

/**
 * The selected folder is read when the entry is chosen, not when the menu is drawn. A new group is
 * requested without any parent.
 */
function EmptyAreaEntries({ tree, owner }: EntriesProps) {
  const t = useText();
  return (
    <>
      <Entry tree={tree} onChoose={() => owner.onRequestNewConnection(tree.getState().selectedFolderId)}>
        {t("connectionTree.newConnection")}
      </Entry>
      <Entry tree={tree} onChoose={() => owner.onRequestNewFolder()}>
        {t("connectionTree.newGroup")}
      </Entry>
    </>
  );
}

/**
 * Success is announced only after the text has been written. The imported `t` is used here because
 * a hook can't be called outside a component.
 */
async function copy(text: string, success: PlainTextKey): Promise<void> {
  try {
    await copyText(text);
    notify("success", t(success));
  } catch (error) {
    const message = errorMessage(error) || t("connectionTree.clipboardUnavailable");
    notify("error", t("connectionTree.copyFailed", { message }));
  }
}

/**
 * The owner hears of the change in the trash only after the deletion has succeeded. When the error
 * yields no message, its string form fills the notification.
 */
async function remove({ id }: ConnectionConfig, owner: TreeOwner): Promise<void> {
  try {
    await useConnectionStore.getState().deleteConnection(id);
    owner.onTrashChange();
  } catch (error) {
    notify("error", t("connectionManager.deleteFailed", { message: errorMessage(error) || String(error) }));
  }
}

async function disconnectAll(connections: ConnectionConfig[]): Promise<void> {
  // Connections without a connected session add nothing to this list, which serves the question
  // alone; the batch below still runs over every connection given.
  const sessionIds = connections.flatMap((connection) => sessionOf(connection, "connected")?.id ?? []);
  // One question covers the whole batch, and a refusal leaves every session as it is.
  if (!(await mayDisconnect(sessionIds, confirmDanger))) return;
  const { failed } = await runBatchAction(connections, (connection) => disconnect(connection, "connected"));
  if (failed.length === 0) return;
  // Failures are gathered into one warning: if two of five fail, it carries the number 2 and both
  // names.
  const names = failed.map(({ item }) => item.name).join(", ");
  notify("warning", t("connectionTree.disconnectFailed", { num: failed.length, names }));
}
