import type { StateCreator } from "zustand";
import { applyChanges } from "../../bridge/apply-changes.ts";
import { keepStored } from "./kept-storage.ts";
import type { SftpState } from "./sftp-store.ts";

/** The columns of the file table, from left to right. */
export const COLUMNS = ["name", "size", "type", "modifiedAt", "permissions", "owner"] as const;
export type Column = (typeof COLUMNS)[number];
/** The name in percent of the table's width, the others in pixels. */
export type ColumnWidths = Record<Column, number>;
export type ColumnVisibility = Record<Column, boolean>;

export interface FileColumnsSlice {
  columnWidths: ColumnWidths;
  columnVisibility: ColumnVisibility;
  setColumnWidths(widths: ColumnWidths): void;
  setColumnVisibility(visibility: ColumnVisibility): void;
}

export const SFTP_COLUMN_STORAGE_KEY = "zyravik.sftpColumns.v1";
const SAVE_DELAY_MS = 300;

export const DEFAULT_COLUMN_WIDTHS: ColumnWidths = {
  name: 30,
  size: 80,
  type: 90,
  modifiedAt: 150,
  permissions: 90,
  owner: 90,
};
const DEFAULT_COLUMN_VISIBILITY = Object.fromEntries(COLUMNS.map((column) => [column, true])) as ColumnVisibility;

export const fileColumnsSlice: StateCreator<SftpState, [], [], FileColumnsSlice> = (set, get) => {
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  /** As this window last read or saved them. */
  let known = loadColumnSettings();

  /** All windows share them, so a window writes only its own changes over what is stored. */
  function scheduleColumnPersist(): void {
    clearTimeout(saveTimer);
    saveTimer = setTimeout(() => {
      const { columnWidths, columnVisibility } = get();
      const own = { columnWidths, columnVisibility };
      const merged = applyChanges(known, own, loadColumnSettings()) as typeof own;
      const { columnWidths: widths, columnVisibility: visibility } = merged;
      known = own;
      try {
        keepStored(SFTP_COLUMN_STORAGE_KEY, JSON.stringify({ widths, visibility }));
      } catch {
        // The columns stay as they are in this window.
      }
    }, SAVE_DELAY_MS);
  }

  return {
    ...known,
    setColumnWidths: (columnWidths) => {
      set({ columnWidths });
      scheduleColumnPersist();
    },
    setColumnVisibility: (visibility) => {
      set({ columnVisibility: { ...visibility, name: true } });
      scheduleColumnPersist();
    },
  };
};

function loadColumnSettings(): Pick<FileColumnsSlice, "columnWidths" | "columnVisibility"> {
  try {
    const { widths, visibility } = JSON.parse(window.localStorage.getItem(SFTP_COLUMN_STORAGE_KEY) ?? "{}");
    return {
      columnWidths: overDefaults(DEFAULT_COLUMN_WIDTHS, widths),
      columnVisibility: { ...overDefaults(DEFAULT_COLUMN_VISIBILITY, visibility), name: true },
    };
  } catch {
    return { columnWidths: DEFAULT_COLUMN_WIDTHS, columnVisibility: DEFAULT_COLUMN_VISIBILITY };
  }
}

/** A stored value of the wrong type, as an imported backup may bring, is passed over. */
function overDefaults<Value>(defaults: Record<Column, Value>, stored?: Record<string, unknown>): Record<Column, Value> {
  const values = { ...defaults };
  for (const column of COLUMNS) {
    if (typeof stored?.[column] === typeof defaults[column]) values[column] = stored?.[column] as Value;
  }
  return values;
}
