/*
 * Edits one color scheme in a dialog: its name, its colors as text or through a picker, and a live
 * preview. The edits live in a local copy that reaches the caller only through `onSave`, so
 * leaving the dialog changes nothing stored. Validity is worked out anew on each render from that
 * copy; it marks the faulty rows, names them in a banner and blocks saving. While a save runs, the
 * buttons and the closing of the dialog are disabled.
 */
import { type FormEvent, useState } from "react";
import { isSame } from "../../../bridge/json.ts";
import type { ColorScheme } from "../../../bridge/records/settings.ts";
import { Banner } from "../../kit/banner.tsx";
import { Button } from "../../kit/button.tsx";
import { DialogShell } from "../../kit/dialog/dialog-shell.tsx";
import { useGuardedClose } from "../../kit/question/use-guarded-close.tsx";
import { TextInput } from "../../kit/text-input.tsx";
import { HEX_COLOR, opaqueColor } from "../../state/colors.ts";
import { keptDraft } from "../../state/dialog-drafts.ts";
import { useText } from "../../texts/index.ts";
import { TextSetting } from "../setting-fields.tsx";
import { schemeName } from "./scheme-list.ts";

/**
 * The order here is the order of the rows and of the names in the error banner. `as const` keeps
 * the literal names, which index the scheme and complete the text keys.
 */
const COLOR_FIELDS = [
  "foreground",
  "background",
  "selection",
  "cursor",
  "cursorAccent",
  "black",
  "red",
  "green",
  "yellow",
  "blue",
  "magenta",
  "cyan",
  "white",
  "brightBlack",
  "brightRed",
  "brightGreen",
  "brightYellow",
  "brightBlue",
  "brightMagenta",
  "brightCyan",
  "brightWhite",
] as const;

/**
 * The preview writes each color's name in that color on the scheme's background.
 */
const SAMPLE_WORDS = ["foreground", "red", "green", "yellow", "blue", "cyan", "magenta"] as const;

interface ColorSchemeEditorProps {
  /** What the editor starts from. */
  scheme: ColorScheme;
  /**
   * Changes the title only; whether saving adds or replaces is decided by the scheme's id.
   */
  isNew: boolean;
  /**
   * Called straight from the cancel button; the dialog's own closing goes through the guard first.
   */
  onClose(): void;
  /** Closes the editor when the scheme is stored. */
  onSave(scheme: ColorScheme): Promise<void>;
}

export function ColorSchemeEditorDialog({ scheme: original, isNew, onClose, onSave }: ColorSchemeEditorProps) {
  const t = useText();
  // A kept draft takes precedence over the scheme passed in. The function form reads it on the
  // first render only.
  const [scheme, setScheme] = useState(() => keptDraft<ColorScheme>("color-scheme") ?? original);
  const [isSaving, setSaving] = useState(false);
  // Compared with `original`, not with the state's first value, so a restored draft counts as
  // changed from the start. `question` has to be rendered, which the dialog does through
  // `rootAccessory`.
  const { requestClose, question } = useGuardedClose(!isSame(scheme, original), onClose, "color-scheme", scheme);
  // Holds field names, not colors, so the banner can name them; a single entry is enough to
  // disable saving.
  const invalidColors = COLOR_FIELDS.filter((field) => !HEX_COLOR.test(scheme[field]));

  const save = async (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load a page.
    event.preventDefault();
    setSaving(true);
    await onSave(scheme);
    // Matters when storing failed: the section then leaves the editor open, and the user can
    // correct or retry. `saveScheme` reports a failure as `false` instead of rejecting, so this
    // line is reached.
    setSaving(false);
  };

  // The name field shows `schemeName`, which for an unrenamed default scheme is the translated
  // name; typing puts plain text into `name` in its place. Saving also needs a name that is more
  // than blanks.
  return (
    <DialogShell
      className="settings-scheme-editor"
      contentClassName="settings-stack"
      title={t(isNew ? "settingsEditor.newTitle" : "settingsEditor.editTitle")}
      onClose={() => isSaving || requestClose()}
      rootAccessory={question}
      closeDisabled={isSaving}
      formProps={{ onSubmit: save }}
      footer={
        <>
          <Button variant="secondary" disabled={isSaving} onClick={onClose}>
            {t("settings.cancel")}
          </Button>
          <Button
            type="submit"
            variant="primary"
            disabled={isSaving || !scheme.name.trim() || invalidColors.length > 0}
          >
            {t(isSaving ? "settingsEditor.saving" : "settings.save")}
          </Button>
        </>
      }
    >
      <TextSetting
        label={t("settingsEditor.name")}
        maxLength={256}
        value={schemeName(scheme)}
        onChange={(name) => setScheme({ ...scheme, name })}
      />
      <div className="settings-scheme-editor__colors">
        {COLOR_FIELDS.map((field) => (
          <ColorRow
            key={field}
            label={t(`settingsEditor.${field}`)}
            color={scheme[field]}
            onChange={(color) => setScheme({ ...scheme, [field]: color })}
          />
        ))}
      </div>
      <div
        role="img"
        aria-label={t("settingsEditor.preview")}
        className="settings-scheme-preview"
        style={{ backgroundColor: scheme.background }}
      >
        {SAMPLE_WORDS.map((field) => (
          <code key={field} style={{ color: scheme[field] }}>
            {t(`settingsEditor.${field}`)}
          </code>
        ))}
      </div>
      {invalidColors.length > 0 && (
        <Banner tone="error">
          {t("settingsEditor.invalidColor", {
            fields: invalidColors.map((field) => t(`settingsEditor.${field}`)).join(" / "),
          })}
        </Banner>
      )}
    </DialogShell>
  );
}

/**
 * Two inputs edit the same string, so a change in either shows in both. The text field may hold an
 * unfinished value, which goes into the scheme as typed and is only marked as invalid.
 */
function ColorRow({ label, color, onChange }: { label: string; color: string; onChange(color: string): void }) {
  const t = useText();
  const isValid = HEX_COLOR.test(color);
  // A color input cannot show arbitrary text, so it gets the opaque form of a valid color and
  // black for anything else. That black is display only; the scheme changes when the user picks a
  // color. Typed text is trimmed so that a pasted value with blanks around it still passes.
  return (
    <div className="settings-row">
      <input
        type="color"
        aria-label={t("settingsEditor.colorPicker", { color: label })}
        value={isValid ? opaqueColor(color) : "#000000"}
        onChange={(event) => onChange(event.target.value)}
      />
      <TextInput
        density="compact"
        autoComplete="off"
        spellCheck={false}
        aria-label={t("settingsEditor.hexValue", { color: label })}
        data-tooltip={label}
        invalid={!isValid}
        aria-invalid={!isValid || undefined}
        value={color}
        onChange={(event) => onChange(event.target.value.trim())}
      />
      {label}
    </div>
  );
}
