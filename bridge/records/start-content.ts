import type { ConnectionLibrary } from "./connections.ts";
import type { VaultStatus } from "./vault.ts";

/** Comes with the HTML of a window whose vault is open, so that its first frame is complete. */
export interface StartContent extends ConnectionLibrary {
  vault: VaultStatus;
}

/** The element in the page that holds it, as JSON. */
export const START_CONTENT_ID = "start-content";
