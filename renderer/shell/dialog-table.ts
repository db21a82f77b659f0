import type { ComponentType } from "react";
import type { DialogId } from "../state/dialogs.ts";
import type { HostKeyQuestion, PasswordRetryInfo } from "../state/session-questions.ts";

export interface DialogProps {
  /** The dialog calls it once the user has closed it. */
  onClose(): void;
}

/**
 * Where each large dialog lives. It is loaded when it is needed, and takes what it opens with from the app store. A
 * dialog is added here, and nowhere else in the shell:
 *
 *   connection: () => import("../connections/connection-dialog.tsx").then((module) => module.ConnectionDialog),
 */
export const DIALOGS: Partial<Record<DialogId, () => Promise<ComponentType<DialogProps>>>> = {};

/** Menus and shortcuts offer only the dialogs that are there. */
export const hasDialog = (dialog: DialogId): boolean => dialog in DIALOGS;

interface QuestionProps<Info> extends DialogProps {
  info: Info;
}

/** The dialogs in which a session asks something. Nobody should wait for them, so they come with the page itself. */
export const QUESTION_DIALOGS: {
  hostKey?: ComponentType<QuestionProps<HostKeyQuestion>>;
  password?: ComponentType<QuestionProps<PasswordRetryInfo>>;
} = {};
