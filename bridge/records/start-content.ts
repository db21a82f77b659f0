import type { ConnectionConfig, ConnectionFolder } from "./connections.ts";
import type { VaultStatus } from "./vault.ts";

/** Comes with the HTML of a window whose vault is open, so that its first frame is complete. */
export interface StartContent {
  vault: VaultStatus;
  connections: ConnectionConfig[];
  folders: ConnectionFolder[];
}

/** The element in the page that holds it, as JSON. */
export const START_CONTENT_ID = "start-content";
