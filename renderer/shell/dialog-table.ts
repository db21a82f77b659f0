import type { ComponentType } from "react";
import type { DialogId } from "../state/dialogs.ts";

export interface DialogProps {
  /** The dialog calls it once the user has closed it. */
  onClose(): void;
}

/**
 * Where each large dialog lives. It is loaded when it is needed, and takes what it opens with from the app store. A
 * dialog is added here, and nowhere else in the shell.
 */
export const DIALOGS: Partial<Record<DialogId, () => Promise<ComponentType<DialogProps>>>> = {
  connection: () => import("../connections/editor/connection-dialog.tsx").then((module) => module.ConnectionDialog),
  "connection-manager": () =>
    import("../connections/manager/connection-manager-dialog.tsx").then((module) => module.ConnectionManagerDialog),
};

/** Menus and shortcuts offer only the dialogs that are there. */
export const hasDialog = (dialog: DialogId): boolean => dialog in DIALOGS;
