/*
 * Renders the one dialog that the store's `dialog` value describes: adding a command, editing one,
 * or asking for parameter values. Saving goes to the edit functions, while executing fills the
 * values into the text and sends it. Each path also closes the dialog, and the store holds one
 * value for all kinds, so two of them cannot be open together.
 */
import type { SendMode } from "../state/workbench-store.ts";
import { useText } from "../texts/index.ts";
import { CommandDialog } from "./command-dialog.tsx";
import { addCommand, changeCommand, closeNewCommand } from "./edit-lists.ts";
import { ParamDialog } from "./param-dialog.tsx";
import { useQuickCommandStore } from "./quick-command-store.ts";
import { executeCommand, fillParameters } from "./run-command.ts";

const close = (): void => useQuickCommandStore.setState({ dialog: null });

/** The dialog that the panel has open, if any. */
export function PanelDialog({ sendMode }: { sendMode: SendMode }) {
  const t = useText();
  const dialog = useQuickCommandStore((state) => state.dialog);
  const groups = useQuickCommandStore((state) => state.groups);
  const commands = useQuickCommandStore((state) => state.commands);
  if (dialog?.kind === "add") {
    // Without a matching group, because none was given or it is gone, the name is undefined and
    // the title mentions no group.
    const group = groups.find(({ id }) => id === dialog.groupId)?.name;
    return (
      <CommandDialog
        title={group ? t("quickCmdExt.addTitleInGroup", { group }) : t("quickCmdExt.addTitle")}
        submitText={t("quickCmd.add")}
        editorHeight={160}
        onSave={(name, text) => {
          addCommand(name, text, dialog.groupId);
          closeNewCommand();
        }}
        onCancel={closeNewCommand}
      />
    );
  }
  if (dialog?.kind === "edit") {
    const { command } = dialog;
    return (
      <CommandDialog
        title={t("quickCmdExt.editTitle")}
        submitText={t("quickCmd.save")}
        editorHeight={96}
        name={command.name}
        command={command.command}
        onSave={(name, text) => {
          changeCommand(command, name, text);
          close();
        }}
        onCancel={close}
      />
    );
  }
  // A command that is no longer in the list is still taken from the dialog's own copy, so the
  // values being typed are not lost.
  if (dialog?.kind === "parameters") {
    // Another window may have corrected the command meanwhile.
    const command = commands.find(({ id }) => id === dialog.command.id) ?? dialog.command;
    return (
      <ParamDialog
        cmd={command}
        onExecute={(values) => {
          close();
          // The session is the one recorded in `dialog`, not looked up at this moment, so
          // switching tabs while typing does not redirect the command.
          executeCommand(fillParameters(command.command, command.parameters, values), sendMode, dialog.sessionId);
        }}
        onCancel={close}
      />
    );
  }
  return null;
}
