import { useAppStore } from "./app-store.ts";
import type { DialogId, DialogSlice } from "./dialogs.ts";

/** What the shell passes to a large dialog. */
export interface DialogProps {
  /** The dialog calls it once the user has closed it. */
  onClose(): void;
}

/** The fields of the app store that a dialog opens with, and reads from there. */
interface DialogInputs {
  connection: Pick<DialogSlice, "editConnection">;
  "ping-monitor": Pick<DialogSlice, "pingTarget" | "pingAutoStart" | "pingInitialTab">;
  "ip-detail": Pick<DialogSlice, "ipDetailTarget">;
}

type DialogInput<Id extends DialogId> = Id extends keyof DialogInputs ? Partial<DialogInputs[Id]> : never;

/** A field that is named neither here nor by the caller keeps its last value. */
const DEFAULT_INPUTS: { [Id in DialogId]?: DialogInput<Id> } = {
  connection: { editConnection: null },
  "ip-detail": { ipDetailTarget: "" },
};

/** Shows a large dialog in place of the one that is open. */
export function openDialog<Id extends DialogId>(dialog: Id, input?: DialogInput<Id>): void {
  useAppStore.setState({ ...DEFAULT_INPUTS[dialog], ...input, activeDialog: dialog });
}
