import { create } from "zustand";
import type { RemoteFileEntry } from "../../bridge/records/transfers.ts";
import type { Column } from "../state/file-columns.ts";

export type ViewMode = "list" | "grid";
export type SortDirection = "asc" | "desc";

/** The field in which an entry gets a new name, and the view that shows it. */
export interface InlineRename {
  path: string;
  isInTree: boolean;
}

interface PanelState {
  viewMode: ViewMode;
  sortField: Column;
  sortDirection: SortDirection;
  /** The entry that is the list's one tab stop. */
  activeFilePath: string | null;
  /** The item that is the tree's one tab stop. */
  activeTreePath: string;
  /** An entry that the list is to bring into view, with the focus if that is in the list. */
  wantedPath: string | null;
  /** The entry from which Shift selects a range, wherever a reload or another order puts it. */
  anchorPath: string | null;
  /** The grid's hover card, and where it stands in the window. */
  gridTooltip: { entry: RemoteFileEntry; x: number; y: number } | null;
  inlineRename: InlineRename | null;
}

/** What the panel keeps for whichever session it shows, until it is hidden. */
export const usePanelStore = create<PanelState>(() => ({
  viewMode: "list",
  sortField: "name",
  sortDirection: "asc",
  activeFilePath: null,
  activeTreePath: "/",
  wantedPath: null,
  anchorPath: null,
  gridTooltip: null,
  inlineRename: null,
}));

export function handleSort(field: Column): void {
  usePanelStore.setState(({ sortField, sortDirection }) => ({
    sortField: field,
    sortDirection: sortField === field && sortDirection === "asc" ? "desc" : "asc",
  }));
}

export const setActiveFilePath = (activeFilePath: string | null): void => usePanelStore.setState({ activeFilePath });
export const setActiveTreePath = (activeTreePath: string): void => usePanelStore.setState({ activeTreePath });
export const hideGridTooltip = (): void => usePanelStore.setState({ gridTooltip: null });
