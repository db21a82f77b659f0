/**
 * What the core keeps in the data directory and all windows share, each in a file of this name. The table in
 * `renderer/shell/shared-data.ts` says how a change reaches the windows.
 */
export type StoredData =
  | "colorschemes"
  | "commandHistory"
  | "connections"
  | "credential-vault"
  | "keystore"
  | "page-storage"
  | "quickcmds"
  | "settings";
