/*
 * Shows the command's text with one field for each of its parameters and hands the typed values to
 * `onExecute`, keyed by parameter name. The dialog neither fills in nor sends the command; the
 * caller does both.
 */
import { useId, useState } from "react";
import type { QuickCommand } from "../../bridge/records/quick-commands.ts";
import { Button } from "../kit/button.tsx";
import { DialogShell } from "../kit/dialog/dialog-shell.tsx";
import { Field } from "../kit/field.tsx";
import { TextInput } from "../kit/text-input.tsx";
import { useText } from "../texts/index.ts";

interface ParamDialogProps {
  cmd: QuickCommand;
  /** Takes what was typed for each parameter, by its name. */
  onExecute(values: Record<string, string>): void;
  onCancel(): void;
}

/** Asks for the values that a command takes. */
export function ParamDialog({ cmd, onExecute, onCancel }: ParamDialogProps) {
  const t = useText();
  // Prefixes the field ids, so that a parameter called "dir" cannot clash with an element
  // elsewhere on the page, and its label finds the right field.
  const id = useId();
  // Starts empty and gains a key only when a field is edited. A parameter left untouched is
  // therefore missing from what `onExecute` receives, not an empty string; the `?? ""` below only
  // keeps its field controlled.
  const [values, setValues] = useState<Record<string, string>>({});
  return (
    <DialogShell
      title={t("quickCmdExt.parameterDialogTitle", { name: cmd.name })}
      className="quick-command-parameters"
      contentClassName="quick-command-fields"
      onClose={onCancel}
      footer={
        <>
          <Button variant="secondary" onClick={onCancel}>
            {t("quickCmd.cancel")}
          </Button>
          <Button variant="primary" onClick={() => onExecute(values)}>
            {t("quickCmd.execute")}
          </Button>
        </>
      }
    >
      <p className="quick-command-parameters__command">
        {t("quickCmdExt.commandLabel")}: <code>{cmd.command}</code>
      </p>
      {cmd.parameters.map((name) => (
        <Field key={name} label={`$${name}`} htmlFor={`${id}-${name}`} layout="stacked">
          <TextInput
            id={`${id}-${name}`}
            aria-label={name}
            placeholder={t("quickCmdExt.parameterPlaceholder", { name })}
            value={values[name] ?? ""}
            onChange={(event) => setValues({ ...values, [name]: event.target.value })}
          />
        </Field>
      ))}
    </DialogShell>
  );
}
