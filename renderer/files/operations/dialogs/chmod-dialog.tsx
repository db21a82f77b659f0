import { type FormEvent, useId, useState } from "react";
import { Button } from "../../../kit/button.tsx";
import { Checkbox } from "../../../kit/checkbox.tsx";
import { DialogShell } from "../../../kit/dialog/dialog-shell.tsx";
import { Table } from "../../../kit/table.tsx";
import { TextInput } from "../../../kit/text-input.tsx";
import { useText } from "../../../texts/index.ts";
import { modeToOctal, modeToString, parsePermissions } from "../permission-bits.ts";

const ROLES = ["chmod.owner", "chmod.group", "chmod.others"] as const;
const RIGHTS = ["chmod.read", "chmod.write", "chmod.execute"] as const;
const PRESETS = [
  [0o644, "chmod.presetFileDefault"],
  [0o755, "chmod.presetDirDefault"],
  [0o600, "chmod.presetOwnerOnly"],
  [0o700, "chmod.presetOwnerFull"],
  [0o777, "chmod.presetEveryone"],
] as const;

interface ChmodDialogProps {
  currentPermissions: string;
  onApply(mode: string, isRecursive: boolean): void;
  onClose(): void;
}

export function ChmodDialog({ currentPermissions, onApply, onClose }: ChmodDialogProps) {
  const t = useText();
  const [mode, setMode] = useState(() => parsePermissions(currentPermissions));
  const [isRecursive, setIsRecursive] = useState(false);

  const apply = (event: FormEvent) => {
    event.preventDefault();
    onApply(modeToOctal(mode), isRecursive);
    onClose();
  };

  return (
    <DialogShell
      title={t("chmod.title")}
      className="file-dialog"
      contentClassName="file-dialog__stack"
      onClose={onClose}
      formProps={{ onSubmit: apply }}
      footer={
        <>
          <Button variant="secondary" onClick={onClose}>
            {t("chmod.cancel")}
          </Button>
          <Button variant="primary" type="submit">
            {t("chmod.apply")}
          </Button>
        </>
      }
    >
      <p className="chmod-preview">
        <span>{t("chmod.current")}</span> {currentPermissions} <span>→</span> {modeToString(mode)} ({modeToOctal(mode)})
      </p>
      <PermissionGrid mode={mode} onChange={setMode} />
      <OctalField mode={mode} onChange={setMode} />
      <div className="chmod-presets">
        {PRESETS.map(([preset, text]) => (
          <Button key={preset} variant="secondary" size="compact" tooltip={t(text)} onClick={() => setMode(preset)}>
            {`${modeToOctal(preset)} (${t(text)})`}
          </Button>
        ))}
      </div>
      <Checkbox checked={isRecursive} onChange={setIsRecursive} label={t("chmod.recursive")} />
    </DialogShell>
  );
}

interface ModeControlProps {
  mode: number;
  onChange(mode: number): void;
}

function PermissionGrid({ mode, onChange }: ModeControlProps) {
  const t = useText();
  return (
    <Table className="chmod-grid">
      <thead>
        <tr>
          {(["chmod.role", ...RIGHTS] as const).map((text) => (
            <th key={text} scope="col">
              {t(text)}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {ROLES.map((role, row) => (
          <tr key={role}>
            <th scope="row">{t(role)}</th>
            {RIGHTS.map((right, column) => {
              const bit = 0o400 >> (row * RIGHTS.length + column);
              return (
                <td key={right}>
                  <Checkbox
                    ariaLabel={`${t(role)} ${t(right)}`}
                    checked={(mode & bit) !== 0}
                    onChange={() => onChange(mode ^ bit)}
                  />
                </td>
              );
            })}
          </tr>
        ))}
      </tbody>
    </Table>
  );
}

function OctalField({ mode, onChange }: ModeControlProps) {
  const t = useText();
  const id = useId();
  // Shown until the field is left: padded to "007" at once, a "7" would leave no room for the next digit.
  const [typed, setTyped] = useState<string>();
  const edit = (text: string) => {
    const digits = text.replace(/[^0-7]/g, "");
    setTyped(digits);
    if (digits) onChange(Number.parseInt(digits, 8));
  };
  return (
    <div className="chmod-octal">
      <label htmlFor={id}>{t("chmod.octalValue")}</label>
      <TextInput
        id={id}
        inputMode="numeric"
        autoComplete="off"
        maxLength={3}
        value={typed ?? modeToOctal(mode)}
        onChange={(event) => edit(event.target.value)}
        onFocus={(event) => event.target.select()}
        onBlur={() => setTyped(undefined)}
        data-dialog-initial-focus
      />
    </div>
  );
}
