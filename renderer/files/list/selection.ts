import type { MouseEvent } from "react";
import type { RemoteFileEntry } from "../../../bridge/records/transfers.ts";
import { getActiveSessionId } from "../../remote-fs/active-session.ts";
import { useSftpStore } from "../../state/sftp-store.ts";
import { usePanelStore } from "../panel-store.ts";
import { getSelection, getSortedFiles } from "../shown-files.ts";

export function setSelection(paths: readonly string[]): void {
  const sessionId = getActiveSessionId();
  if (sessionId) useSftpStore.getState().setSelectedFiles(sessionId, paths);
}

const shownPaths = (): string[] => getSortedFiles().map(({ path }) => path);

export const selectAll = (): void => setSelection(shownPaths());

/** Returns the paths from one index to the other, both included, or none when one lies outside the list. */
function getSftpRangePaths(paths: readonly string[], anchorIndex: number, targetIndex: number): string[] {
  const first = Math.min(anchorIndex, targetIndex);
  const last = Math.max(anchorIndex, targetIndex);
  return first < 0 || last >= paths.length ? [] : paths.slice(first, last + 1);
}

function selectOne(path: string, toggle: boolean): void {
  const selection = toggle ? getSelection() : [];
  setSelection(selection.includes(path) ? selection.filter((other) => other !== path) : [...selection, path]);
  usePanelStore.setState({ anchorPath: path });
}

export function handleFileClick(
  { path }: RemoteFileEntry,
  { shiftKey, ctrlKey, metaKey }: Pick<MouseEvent, "shiftKey" | "ctrlKey" | "metaKey">,
): void {
  const paths = shownPaths();
  const anchor = paths.indexOf(usePanelStore.getState().anchorPath ?? "");
  usePanelStore.setState({ activeFilePath: path });
  if (shiftKey && anchor >= 0) setSelection(getSftpRangePaths(paths, anchor, paths.indexOf(path)));
  else selectOne(path, ctrlKey || metaKey);
}

/** Selects an entry by keyboard. A range starts at the anchor or, without one, at the focused entry. */
export function selectFileIndex(index: number, extend: boolean, toggle: boolean): void {
  const paths = shownPaths();
  const target = paths[index];
  if (target === undefined) return;
  if (!extend) {
    selectOne(target, toggle);
    return;
  }
  const { anchorPath, activeFilePath } = usePanelStore.getState();
  const anchor = [anchorPath, activeFilePath].find((path) => path !== null && paths.includes(path)) ?? target;
  usePanelStore.setState({ anchorPath: anchor });
  setSelection(getSftpRangePaths(paths, paths.indexOf(anchor), index));
}
