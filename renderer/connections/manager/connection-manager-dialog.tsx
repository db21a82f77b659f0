/*
 * Draws the library in a dialog, as a tree of connections or as the trash, and puts the connection
 * editor over it when one is asked for. The search text, the size and the tree store live in the
 * dialog component, so the header, the footer and the view in the middle work on the same state.
 * The tree reports back through an owner object, whose callbacks open the editor, begin a folder,
 * close the dialog or reload the trash. A change of view goes through one function, which resets
 * the search and places the focus as well.
 */
import { FolderPlus, Plus, Search, Trash, X } from "lucide-react";
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef, useState } from "react";
import type { ConnectionConfig } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { useConfirm } from "../../kit/question/use-confirm.tsx";
import { TextInput } from "../../kit/text-input.tsx";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useKeptState } from "../../state/dialog-drafts.ts";
import { useText } from "../../texts/index.ts";
import { ConnectionDialog } from "../editor/connection-dialog.tsx";
import { ConnectionTree, type TreeOwner } from "../tree/connection-tree.tsx";
import { createTree } from "../tree/tree-store.ts";
import { emptyTabInFront } from "../use-library.ts";
import { ResizeHandle, startSize } from "./resize-handle.tsx";
import { ConnectionTrashView, TrashFooter } from "./trash-view.tsx";
import { useTrash } from "./use-trash.ts";
import "./connection-manager.css";

/** The connection editor over the manager: for a connection, or for the place where a new one goes. */
type ChildDialog = { editConfig: ConnectionConfig } | { defaultFolderId?: string; defaultAnchorId?: string };

/** Shows the library: the saved connections in their folders, or the trash. */
export function ConnectionManagerDialog({ onClose }: { onClose(): void }) {
  const t = useText();
  const titleId = useId();
  const dialog = useRef<HTMLElement>(null);
  const [size, setSize] = useState(startSize);
  // React calls `createTree` for the first render alone, so one store lasts as long as the dialog.
  // The tree draws from it, and the header buttons read its selected folder at the moment of the
  // click.
  const [tree] = useState(createTree);
  const [view, setView] = useState<"connections" | "trash">("connections");
  const [searchQuery, setSearchQuery] = useState("");
  const [childDialog, setChildDialog] = useKeptState<ChildDialog>("managed-connection");
  // Settled when the manager opens. The tree and the editor both get this value, whichever tab
  // comes to the front later.
  const [targetTabId] = useState(emptyTabInFront);
  const { confirm, dialog: question } = useConfirm();
  const trash = useTrash(confirm);
  const closeOnce = useCloseOnce(onClose);

  // Both views share the search field, so the text typed for one must not filter the other. The
  // button that was pressed goes away with its footer; the focus moves to the search field, which
  // stays in both views.
  const showView = (shown: typeof view) => {
    setSearchQuery("");
    setView(shown);
    dialog.current?.querySelector<HTMLElement>("[data-dialog-initial-focus]")?.focus();
    if (shown === "trash") void trash.load();
  };
  // Without a folder the selected one is taken: `newConnection()` with "lab" selected gives "lab"
  // and no anchor, while `newConnection("prod", "one")` keeps both values.
  const newConnection = (folderId?: string, anchorId?: string) =>
    setChildDialog({ defaultFolderId: folderId ?? tree.getState().selectedFolderId, defaultAnchorId: anchorId });
  const newFolder = (parentId?: string, anchorId?: string) => {
    setSearchQuery(""); // it would hide the folder as soon as that has its name
    tree.getState().startNewFolder(parentId, anchorId);
  };
  // `onTrashChange` reloads the trash even while the tree is shown, because the footer's count
  // comes from the loaded items.
  const owner: TreeOwner = {
    targetTabId,
    onAfterConnect: closeOnce,
    onRequestNewConnection: newConnection,
    onRequestNewFolder: newFolder,
    onRequestEditConnection: (editConfig) => setChildDialog({ editConfig }),
    onTrashChange: trash.load,
  };

  return (
    <>
      <DialogShell
        rootRef={dialog}
        className="connection-manager"
        contentClassName="connection-manager__body"
        footerClassName="connection-manager__footer"
        style={size}
        titleId={titleId}
        title={t(view === "trash" ? "connectionManager.trashTitle" : "connectionTree.connectionManager")}
        onClose={() => {
          // While the editor lies over the manager, a request to close the manager is dropped.
          // Otherwise the manager could go away beneath an editor that is still open.
          if (!childDialog) onClose();
        }}
        headerActions={
          <>
            <SearchBox
              placeholder={t(view === "trash" ? "connectionManager.searchTrash" : "connectionTree.search")}
              query={searchQuery}
              onChange={setSearchQuery}
            />
            {view === "connections" && (
              <NewItemButtons
                onNewFolder={() => newFolder(tree.getState().selectedFolderId)}
                onNewConnection={() => newConnection()}
              />
            )}
          </>
        }
        footer={
          view === "trash" ? (
            <TrashFooter trash={trash} onBack={() => showView("connections")} />
          ) : (
            <ConnectionsFooter trashCount={trash.items.length} onOpenTrash={() => showView("trash")} />
          )
        }
        rootAccessory={<ResizeHandle dialog={dialog} size={size} onResize={setSize} />}
      >
        {view === "trash" ? (
          <ConnectionTrashView trash={trash} searchQuery={searchQuery} />
        ) : (
          <ConnectionTree tree={tree} searchQuery={searchQuery} owner={owner} />
        )}
      </DialogShell>
      {childDialog && (
        <ConnectionDialog
          {...childDialog}
          targetTabId={targetTabId}
          onClose={() => setChildDialog(undefined)}
          onConnected={closeOnce}
        />
      )}
      {question}
    </>
  );
}

/** Returns an `onClose` that does nothing once the dialog has closed. It would close what was opened since. */
function useCloseOnce(onClose: () => void): () => void {
  // A ref, because a connect that is still under way holds the callback of an earlier render and
  // must see the present value. The effect sets it to true, so it is right again when React runs
  // cleanup and effect a second time, as Strict Mode does.
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  return () => {
    if (isOpen.current) onClose();
  };
}

interface SearchBoxProps {
  placeholder: string;
  query: string;
  onChange(query: string): void;
}

/**
 * The text belongs to the caller, which can empty it on a change of view.
 * `data-dialog-initial-focus` is also what `showView` looks for, so it has to stay on this field.
 */
function SearchBox({ placeholder, query, onChange }: SearchBoxProps) {
  const t = useText();
  return (
    <div className="connection-manager__search">
      <Search aria-hidden="true" />
      <TextInput
        placeholder={placeholder}
        aria-label={t("connectionManager.searchAria")}
        value={query}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={goToFirstHit}
        data-dialog-initial-focus
      />
      {query && (
        <Button
          iconOnly
          size="compact"
          icon={<X aria-hidden="true" />}
          tooltip={t("connectionManager.clearSearch")}
          aria-label={t("connectionManager.clearSearch")}
          // The focus stays in the field.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => onChange("")}
        />
      )}
    </div>
  );
}

/** The arrow down key moves the focus from the search to the first connection found, where Enter opens it. */
function goToFirstHit(event: KeyboardEvent<HTMLInputElement>): void {
  // The rows lie outside the search box, hence the way up to the dialog and down again. Folder
  // rows are passed over: with prod, db and one shown, the focus goes to the connection one.
  // Without a hit the key keeps its usual effect.
  const hit = event.currentTarget.closest(".dialog")?.querySelector<HTMLElement>(".tree-row:not(.is-folder)");
  if (event.key !== "ArrowDown" || !hit) return;
  event.preventDefault();
  hit.focus();
}

function NewItemButtons({ onNewFolder, onNewConnection }: { onNewFolder(): void; onNewConnection(): void }) {
  const t = useText();
  return (
    <>
      <HeaderButton
        name={t("connectionTree.newGroup")}
        icon={<FolderPlus aria-hidden="true" />}
        onClick={onNewFolder}
      />
      <HeaderButton
        name={t("connectionTree.newConnection")}
        icon={<Plus aria-hidden="true" />}
        onClick={onNewConnection}
      />
    </>
  );
}

/**
 * The button shows just an icon, so the name has to serve both as its label and as its tooltip.
 */
function HeaderButton({ name, icon, onClick }: { name: string; icon: ReactNode; onClick(): void }) {
  return <Button iconOnly icon={icon} aria-label={name} tooltip={name} onClick={onClick} />;
}

function ConnectionsFooter({ trashCount, onOpenTrash }: { trashCount: number; onOpenTrash(): void }) {
  const t = useText();
  // Both counts are taken from the whole library, so a search doesn't change them.
  const connections = useConnectionStore((state) => state.connections.length);
  const folders = useConnectionStore((state) => state.folders.length);
  return (
    <>
      <span className="is-start">{t("connectionManager.summary", { folders, connections })}</span>
      <Button
        size="compact"
        icon={<Trash aria-hidden="true" />}
        tooltip={t("connectionManager.openTrash")}
        onClick={onOpenTrash}
      >
        {t("connectionManager.trash")}
        {trashCount > 0 && ` (${trashCount})`}
      </Button>
    </>
  );
}
