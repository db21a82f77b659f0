import type { Confirm } from "../kit/question/confirm.ts";

/** What tabs ask of the remote files that are open in an editor. The editor puts its answers here in place of these. */
export const REMOTE_DOCUMENTS = {
  /** Asks what becomes of the changed documents of these sessions; false when the user wants to stay with them. */
  confirmDirtyRemoteDocuments: async (_sessionIds: readonly string[], _confirm: Confirm): Promise<boolean> => true,
};
