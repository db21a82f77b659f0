import { create } from "zustand";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId } from "../../remote-fs/active-session.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { hideGridTooltip, setActiveFilePath } from "../panel-store.ts";
import { getSelection } from "../shown-files.ts";

export interface SftpContextMenuState {
  sessionId: string;
  /** Where it was asked for, in the window. */
  x: number;
  y: number;
  /** Null for the blank area of the list. */
  entry: RemoteFileEntry | null;
  fromTree: boolean;
  /** What it acts on, fixed when it opens. */
  selectedPaths: readonly string[];
}

export const useMenuStore = create<{ contextMenu: SftpContextMenuState | null }>(() => ({ contextMenu: null }));

/** An entry outside the selection becomes the selection; a directory of the tree leaves the selection alone. */
export function openContextMenu(entry: RemoteFileEntry | null, fromTree: boolean, x: number, y: number): void {
  const sessionId = getActiveSessionId();
  if (!sessionId) return;
  hideGridTooltip();
  let selectedPaths: readonly string[] = entry ? [entry.path] : [];
  if (!fromTree) {
    const selection = getSelection();
    if (entry) setActiveFilePath(entry.path);
    if (entry && selection.includes(entry.path)) selectedPaths = selection;
    useSftpStore.getState().setSelectedFiles(sessionId, selectedPaths);
  }
  useMenuStore.setState({ contextMenu: { sessionId, x, y, entry, fromTree, selectedPaths } });
}

export const closeContextMenu = (): void => useMenuStore.setState({ contextMenu: null });
