/*
 * Lets the user choose, edit, copy, delete and restore the terminal's color schemes. The choice is
 * part of the settings draft, whereas changes to the list are stored at once by the functions in
 * `scheme-list.ts`, which then update the app store this section renders from. The editor is open
 * exactly while `editing` holds a value, and it is closed by clearing that value. The choice field
 * and the preview show the effective scheme; editing, copying and deleting act on the selected
 * one.
 */
import type { ColorScheme } from "../../../bridge/records/settings.ts";
import { Banner } from "../../kit/banner.tsx";
import { Button } from "../../kit/button.tsx";
import { FormSection, PropertyGrid } from "../../kit/field.tsx";
import type { Confirm } from "../../kit/question/confirm.ts";
import { useAppStore } from "../../state/app-store.ts";
import { isDarkColor } from "../../state/colors.ts";
import { useKeptState } from "../../state/dialog-drafts.ts";
import { isBuiltinScheme } from "../../state/terminal-scheme.ts";
import { effectiveScheme } from "../../terminal/widget-options.ts";
import { useText } from "../../texts/index.ts";
import { useDraft } from "../draft-store.ts";
import { ChoiceSetting } from "../setting-fields.tsx";
import { ColorSchemeEditorDialog } from "./color-scheme-editor-dialog.tsx";
import { chooseScheme, deleteScheme, restoreColorSchemes, saveScheme, schemeName } from "./scheme-list.ts";
import "./color-schemes.css";

/**
 * The eight normal colors; the preview leaves out their bright variants.
 */
const SAMPLE_COLORS = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"] as const;

export function ColorSchemeSection({ confirm }: { confirm: Confirm }) {
  const t = useText();
  const schemes = useAppStore((state) => state.colorSchemes);
  // `applyDraft` sets this along with the draft, so it follows the user's choice before the
  // settings are saved.
  const selected = useAppStore((state) => state.colorScheme);
  // With a default scheme selected, picture, tone and theme decide which of the two the terminals show.
  const effective = useAppStore(effectiveScheme);
  // Serves as the field's value when there is no effective scheme.
  const colorSchemeId = useDraft((draft) => draft.colorSchemeId);
  // Says which scheme the editor was opened with. The edits themselves are kept by the dialog
  // under a key of its own.
  const [editing, setEditing] = useKeptState<{ scheme: ColorScheme; isNew: boolean }>("edited-color-scheme");
  const isBuiltin = isBuiltinScheme(selected?.id);

  const editCopy = () => {
    // Without a selected scheme the first in the list is copied; with an empty list nothing
    // happens.
    const original = selected ?? schemes[0];
    if (!original) return;
    const name = t("settingsEditor.copyName", { name: schemeName(original) });
    // The new id is what makes this a copy: `saveScheme` replaces the entry with the same id, so
    // keeping the old one would overwrite the original. The time in milliseconds gives an id such
    // as "custom-1700000000000". Nothing is stored until the editor saves.
    setEditing({ scheme: { ...original, id: `custom-${Date.now()}`, name }, isNew: true });
  };
  const save = async (scheme: ColorScheme) => {
    // After a failure the editor stays open with the user's edits; `saveScheme` has already shown
    // the error.
    if (await saveScheme(scheme)) setEditing(undefined);
  };

  // Deleting is disabled for built-in schemes and for the last one left, so the list cannot be
  // emptied from here.
  return (
    <FormSection title={t("settingsExt.colorSection")} className="settings-stack">
      <PropertyGrid>
        <ChoiceSetting
          label={t("settingsLabels.colorScheme")}
          value={effective?.id ?? colorSchemeId}
          options={schemes.map((scheme) => ({ value: scheme.id, label: schemeName(scheme) }))}
          onChange={chooseScheme}
        />
      </PropertyGrid>
      <div className="settings-row wraps">
        <Button
          variant="secondary"
          size="compact"
          disabled={!selected}
          onClick={() => selected && setEditing({ scheme: selected, isNew: false })}
        >
          {t("settingsExt.colorSchemeEdit")}
        </Button>
        <Button variant="secondary" size="compact" onClick={editCopy}>
          {t("settingsExt.colorSchemeNew")}
        </Button>
        <Button
          size="compact"
          disabled={!selected || schemes.length <= 1 || isBuiltin}
          tooltip={isBuiltin ? t("settingsExt.builtinSchemeUndeletable") : undefined}
          onClick={() => selected && deleteScheme(selected, confirm)}
        >
          {t("settingsExt.colorSchemeDelete")}
        </Button>
        <Button size="compact" onClick={() => restoreColorSchemes(confirm)}>
          {t("settingsExt.resetDefaultColorSchemes")}
        </Button>
      </div>
      {effective && <SchemePreview scheme={effective} />}
      {editing && <ColorSchemeEditorDialog {...editing} onClose={() => setEditing(undefined)} onSave={save} />}
    </FormSection>
  );
}

/**
 * Draws the scheme's colors on its own background and warns when that background does not suit the
 * window's theme.
 */
function SchemePreview({ scheme }: { scheme: ColorScheme }) {
  const t = useText();
  // Read from the draft, so the warning follows a theme that is not saved yet. Any theme other
  // than "light" is treated as dark.
  const isLightTheme = useDraft((draft) => draft.theme === "light");
  // The equality finds the mismatch both ways: a light theme with a dark background gives true and
  // true, any other theme with a light background gives false and false. In the two matching cases
  // the values differ and no banner appears.
  return (
    <>
      <div
        role="img"
        aria-label={`${schemeName(scheme)} ${t("settingsExt.colorSection")}`}
        className="settings-scheme-preview"
        style={{ backgroundColor: scheme.background }}
      >
        {SAMPLE_COLORS.map((color) => (
          <i key={color} style={{ backgroundColor: scheme[color] }} />
        ))}
      </div>
      {isLightTheme === isDarkColor(scheme.background) && (
        <Banner tone="warning" role="alert">
          {t(isLightTheme ? "settingsExt.schemeMismatchLight" : "settingsExt.schemeMismatchDark")}
        </Banner>
      )}
    </>
  );
}
