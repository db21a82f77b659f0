/*
 * Edits the name and the script of a quick command in a form, and hands both to the caller on
 * submit. The fields begin with a kept draft if there is one, otherwise with the values passed in.
 * Closing the dialog goes through a guard that knows whether anything has changed, while the
 * cancel button calls the caller directly. The dialog stores no command and does not close itself:
 * both are up to the two callbacks.
 */
import { type FormEvent, useId, useState } from "react";
import { MAX_QUICK_COMMAND_NAME_LENGTH } from "../../bridge/limits.ts";
import { Button } from "../kit/button.tsx";
import { CodeEditor } from "../kit/code-editor/code-editor.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { Field } from "../kit/field.tsx";
import { useGuardedClose } from "../kit/question/use-guarded-close.tsx";
import { Switch } from "../kit/switch.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { keptDraft } from "../state/dialog-drafts.ts";
import { useText } from "../texts/index.ts";

interface CommandDialogProps {
  title: string;
  /** The text of the button that ends the dialog with a result. */
  submitText: string;
  /** In pixels. */
  editorHeight: number;
  /**
   * Left out, like the command, when a new one is made.
   */
  name?: string;
  command?: string;
  /** Takes both without white space around them; neither is empty. */
  onSave(name: string, command: string): void;
  onCancel(): void;
}

/** Name and text of a quick command, for a new one or one that is there. */
export function CommandDialog({ title, submitText, editorHeight, onSave, onCancel, ...start }: CommandDialogProps) {
  const t = useText();
  const nameId = useId();
  // Looked up once, when the dialog opens. A draft replaces the given values as a whole, so a name
  // from the draft is never paired with the command passed in.
  const [first] = useState(() => keptDraft<typeof start>("quick-command") ?? start);
  const [name, setName] = useState(first.name ?? "");
  const [command, setCommand] = useState(first.command ?? "");
  const [wordWrap, setWordWrap] = useState(false);

  // Compared with the values passed in and not with the draft, so a restored draft counts as a
  // change from the start. The text is compared untrimmed: a single added space is a change too.
  const hasChanges = name !== (start.name ?? "") || command !== (start.command ?? "");
  // Uses the same key under which the draft is looked up above, and the same two fields.
  const { requestClose, question } = useGuardedClose(hasChanges, onCancel, "quick-command", { name, command });

  function save(event: FormEvent): void {
    // The browser would otherwise submit the form itself and load the page anew.
    event.preventDefault();
    // If either is blank, nothing happens and the dialog stays open with what was typed.
    if (name.trim() && command.trim()) onSave(name.trim(), command.trim());
  }

  return (
    <DialogShell
      title={title}
      className="quick-command-dialog"
      contentClassName="quick-command-fields"
      onClose={requestClose}
      rootAccessory={question}
      formProps={{ onSubmit: save }}
      footer={
        <>
          <Button variant="secondary" onClick={onCancel}>
            {t("quickCmd.cancel")}
          </Button>
          <Button variant="primary" type="submit">
            {submitText}
          </Button>
        </>
      }
    >
      <Field label={t("quickCmd.cmdName")} htmlFor={nameId} layout="stacked">
        <TextInput
          id={nameId}
          data-dialog-initial-focus
          maxLength={MAX_QUICK_COMMAND_NAME_LENGTH}
          value={name}
          onChange={(event) => setName(event.target.value)}
        />
      </Field>
      <Field label={t("quickCmdExt.commandContent")} layout="stacked">
        <CodeEditor
          label={t("quickCmdExt.commandContent")}
          height={editorHeight}
          language="shell"
          wordWrap={wordWrap}
          value={command}
          onChange={setCommand}
        />
      </Field>
      <Switch label={t("quickCmdExt.wordWrap")} checked={wordWrap} onChange={setWordWrap} />
    </DialogShell>
  );
}
