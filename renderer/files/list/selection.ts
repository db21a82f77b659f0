import type { MouseEvent } from "react";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId } from "../../remote-fs/active-session.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { usePanelStore } from "../panel-store.ts";
import { getSelection, getSortedFiles, indexOfPath } from "../shown-files.ts";

export function setSelection(paths: readonly string[]): void {
  const sessionId = getActiveSessionId();
  if (sessionId) useSftpStore.getState().setSelectedFiles(sessionId, paths);
}

const shownPaths = (): string[] => getSortedFiles().map(({ path }) => path);

export const selectAll = (): void => setSelection(shownPaths());

/** Both ends included; nothing when one of them lies outside the list. */
function getSftpRangePaths(paths: readonly string[], anchorIndex: number, targetIndex: number): string[] {
  const first = Math.min(anchorIndex, targetIndex);
  const last = Math.max(anchorIndex, targetIndex);
  return first < 0 || last >= paths.length ? [] : paths.slice(first, last + 1);
}

function selectOne(path: string, index: number, toggle: boolean): void {
  const selection = toggle ? getSelection() : [];
  setSelection(selection.includes(path) ? selection.filter((other) => other !== path) : [...selection, path]);
  usePanelStore.setState({ lastClickedIndex: index });
}

export function handleFileClick(
  { path }: RemoteFileEntry,
  { shiftKey, ctrlKey, metaKey }: Pick<MouseEvent, "shiftKey" | "ctrlKey" | "metaKey">,
): void {
  const files = getSortedFiles();
  const index = indexOfPath(files, path);
  const anchor = Math.min(usePanelStore.getState().lastClickedIndex, files.length - 1);
  usePanelStore.setState({ activeFilePath: path });
  if (shiftKey && anchor >= 0) setSelection(getSftpRangePaths(shownPaths(), anchor, index));
  else selectOne(path, index, ctrlKey || metaKey);
}

/** For the keyboard. Extending leaves the anchor where it is. */
export function selectFileIndex(index: number, extend: boolean, toggle: boolean): void {
  const entry = getSortedFiles()[index];
  const anchor = usePanelStore.getState().lastClickedIndex;
  if (!entry) return;
  if (extend) setSelection(getSftpRangePaths(shownPaths(), anchor >= 0 ? anchor : index, index));
  else selectOne(entry.path, index, toggle);
}
