/*
 * Lays out the controls above the file list and connects them to the stores and to `commands`.
 * Path and connection are looked up from the session id and handed down; uploads go to the current
 * path, and downloads take the visible part of the selection. The view mode in the panel store
 * decides which icon the switch shows and whether the column menu appears.
 */
import { Download, FolderUp, LayoutGrid, List, Upload } from "lucide-react";
import { Button } from "../../kit/button.tsx";
import { WorkbenchToolbar } from "../../kit/workbench-controls.tsx";
import { useCurrentPath, useSelectedPaths } from "../../remote-fs/active-session.ts";
import { useConnectionStore } from "../../state/connection-store.ts";
import { useText } from "../../texts/index.ts";
import { commands } from "../commands.ts";
import { usePanelStore } from "../panel-store.ts";
import { getSelection, useSortedFiles } from "../shown-files.ts";
import { BookmarkButtons } from "./bookmark-buttons.tsx";
import { ColumnMenu } from "./column-menu.tsx";
import { PathBox } from "./path-box.tsx";
import { SearchField } from "./search-field.tsx";
import "./file-toolbar.css";

/**
 * `PathBox` is keyed by session, so a half-typed path does not carry over to another tab. The
 * bookmark buttons are keyed by connection, so an open list survives a switch between two sessions
 * of the same one; their prefix keeps the two sibling keys apart.
 */
export function FileToolbar({ sessionId }: { sessionId: string }) {
  const t = useText();
  const path = useCurrentPath(sessionId);
  const isConnected = useConnectionStore(({ sessions }) => sessions.get(sessionId)?.status === "connected");
  // Undefined when the session is not in the store, and then no bookmark buttons are drawn.
  const connectionId = useConnectionStore(({ sessions }) => sessions.get(sessionId)?.connectionId);
  const isGrid = usePanelStore((state) => state.viewMode === "grid");
  return (
    <WorkbenchToolbar
      role="toolbar"
      className="file-toolbar"
      aria-label={t("app.nameFileManager")}
      aria-disabled={!isConnected}
    >
      <PathBox key={sessionId} sessionId={sessionId} path={path} />
      {connectionId && <BookmarkButtons key={`bookmarks:${connectionId}`} connectionId={connectionId} path={path} />}
      <SearchField />
      <span className="file-toolbar__separator" />
      <Button
        iconOnly
        icon={<Upload />}
        tooltip={t("sftp.uploadFilesTooltip")}
        onClick={() => commands.uploadFiles(path)}
      />
      <Button
        iconOnly
        icon={<FolderUp />}
        tooltip={t("sftp.uploadFolderTooltip")}
        onClick={() => commands.uploadFolder(path)}
      />
      <DownloadButton sessionId={sessionId} />
      <Button
        iconOnly
        icon={isGrid ? <List /> : <LayoutGrid />}
        tooltip={t(isGrid ? "sftp.switchToList" : "sftp.switchToThumbnail")}
        onClick={() => usePanelStore.setState({ viewMode: isGrid ? "list" : "grid" })}
      />
      <ColumnMenu isShown={!isGrid} />
    </WorkbenchToolbar>
  );
}

/** For those selected entries that the list still shows. */
function DownloadButton({ sessionId }: { sessionId: string }) {
  const t = useText();
  // A set, because the check below may look up each listed file.
  const selected = new Set(useSelectedPaths(sessionId));
  // Subscribes to the list, so the button follows searches and reloads too. If `/a` is selected
  // and a search shows only `/b`, it is disabled. The click reads the selection afresh through
  // `getSelection`, which applies the same filter.
  const files = useSortedFiles(sessionId);
  return (
    <Button
      iconOnly
      icon={<Download />}
      tooltip={t("sftp.downloadSelectedTooltip")}
      disabled={selected.size === 0 || !files.some(({ path }) => selected.has(path))}
      onClick={() => commands.download(getSelection())}
    />
  );
}
