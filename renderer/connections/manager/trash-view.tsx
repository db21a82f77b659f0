/*
 * Shows the deleted connections and folders as rows with a restore and a purge button each, and
 * supplies the controls for leaving or emptying the trash. The view filters the items by the
 * query, cuts the result to the range of rows to render, and gives each row its place in the
 * filtered list. Items, flags and actions come from the `Trash` object in the props, so a view and
 * a footer that get the same object agree with each other. A button only calls an action on that
 * object; the change comes back as new props.
 */
import { ArrowLeft, Folder, Info, RotateCcw, Trash as TrashIcon } from "lucide-react";
import { type CSSProperties, useMemo, useRef } from "react";
import type { ConnectionTrashItem } from "../../../bridge/records/connections.ts";
import { Button } from "../../kit/button.tsx";
import { formatDateTime } from "../../kit/format.ts";
import { useText } from "../../texts/index.ts";
import { ConnectionIcon } from "../connection-icon.tsx";
import { useRowWindow } from "../tree/row-window.ts";
import { getFolderName, matchesTrashSearch } from "./trash-search.ts";
import type { Trash } from "./use-trash.ts";

/** What was deleted in the last days, to take back or to delete for good. */
export function ConnectionTrashView({ trash, searchQuery }: { trash: Trash; searchQuery: string }) {
  const t = useText();
  const list = useRef<HTMLUListElement>(null);
  // `first` is included and `end` is not, as `slice` takes them: 40 and 70 render the rows 40 to
  // 69.
  const { first, end } = useRowWindow(list, searchQuery);
  const { items, isLoading, loadFailure } = trash;
  // Matching a folder walks through its contents, so it is repeated only when the items or the
  // query change, not when a row merely becomes pending.
  const found = useMemo(() => items.filter((item) => matchesTrashSearch(item, searchQuery)), [items, searchQuery]);

  let notice = found.length === 0 && t("connectionTree.noMatch");
  // An empty trash also leaves `found` empty, so this has to overwrite the "no match" text set
  // above. During a reload the old rows stay in view and no loading notice appears, because
  // `items` still holds them.
  if (items.length === 0)
    notice = isLoading ? t("connectionTrash.loading") : (loadFailure ?? t("connectionTrash.empty"));
  return (
    <div className="connection-trash">
      <div className="connection-trash__row connection-trash__head" aria-hidden="true">
        <span>{t("connectionTrash.columnName")}</span>
        <span>{t("connectionTrash.columnType")}</span>
        <span>{t("connectionTrash.columnTime")}</span>
        <span className="connection-trash__actions">{t("connectionTrash.columnActions")}</span>
      </div>
      {notice && <p className="connection-trash__notice">{notice}</p>}
      <ul ref={list} className="connection-trash__list" style={{ "--rows": found.length } as CSSProperties}>
        {found.slice(first, end).map((item, index) => (
          <TrashRow key={item.trashId} item={item} place={first + index} trash={trash} />
        ))}
      </ul>
    </div>
  );
}

interface TrashRowProps {
  item: ConnectionTrashItem;
  /**
   * Counts from 0 in the filtered list, not in the rendered slice. With `first` at 40 the third
   * rendered row has place 42, so a row keeps its stripe while the window moves.
   */
  place: number;
  trash: Trash;
}

function TrashRow({ item, place, trash }: TrashRowProps) {
  const t = useText();
  const isFolder = item.kind === "folder";
  const name = isFolder ? getFolderName(item, t("connectionTrash.deletedFolderName")) : item.connection.name;
  // The deleted folder is looked up in the same `folders` list, so it counts too: a folder with
  // one subfolder gives 2.
  const summary = isFolder
    ? t("connectionTrash.folderSummary", { folders: item.folders.length, connections: item.connections.length })
    : `${item.connection.host}:${item.connection.port}`;
  // Restoring and purging share this flag: either one makes the restore button spin and disables
  // the purge button.
  const isPending = trash.pendingIds.has(item.trashId);
  return (
    <li
      className={place % 2 === 1 ? "connection-trash__row is-striped" : "connection-trash__row"}
      style={{ "--place": place } as CSSProperties}
    >
      <span className="connection-trash__name" data-tooltip={name}>
        {isFolder ? <Folder aria-hidden="true" /> : <ConnectionIcon type={item.connection.type} />}
        <s>{name}</s>
      </span>
      <span data-tooltip={summary}>{summary}</span>
      <span className="connection-trash__time">{formatDateTime(item.deletedAt)}</span>
      <span className="connection-trash__actions">
        <Button
          iconOnly
          size="compact"
          icon={<RotateCcw aria-hidden="true" />}
          tooltip={t("connectionTrash.restore")}
          aria-label={t("connectionTrash.restoreAria", { name })}
          loading={isPending}
          onClick={() => trash.restore(item.trashId)}
        />
        <Button
          iconOnly
          size="compact"
          icon={<TrashIcon aria-hidden="true" />}
          tooltip={t("connectionTrash.purge")}
          aria-label={t("connectionTrash.purgeAria", { name })}
          disabled={isPending}
          onClick={() => trash.purge(item.trashId, name)}
        />
      </span>
    </li>
  );
}

export function TrashFooter({ trash, onBack }: { trash: Trash; onBack(): void }) {
  const t = useText();
  // These count the whole trash, whatever the search shows, just as emptying ignores the query.
  const { items, isLoading, isEmptying } = trash;
  const hint = t("connectionManager.trashRetentionHint");
  return (
    <>
      <span className="is-start">
        {t("connectionManager.trashSummary", { num: items.length })}
        <Button iconOnly size="compact" icon={<Info aria-hidden="true" />} tooltip={hint} aria-label={hint} />
      </span>
      <Button size="compact" icon={<ArrowLeft aria-hidden="true" />} onClick={onBack}>
        {t("connectionManager.backToList")}
      </Button>
      <Button
        size="compact"
        icon={<TrashIcon aria-hidden="true" />}
        loading={isEmptying}
        disabled={items.length === 0 || isLoading}
        onClick={trash.empty}
      >
        {t("connectionManager.emptyTrash")}
      </Button>
    </>
  );
}
