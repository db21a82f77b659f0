/*
 * Shows the theme, effects and language choices and the button that restores the defaults. The
 * page holds no state: it renders the shared draft, a change goes back through applyDraft, and the
 * new draft renders the page again. A new theme passes through withThemeColorScheme before it is
 * applied, so both changes land in a single update. The reset goes through restoreDefaultSettings,
 * which asks with the confirm function passed in and replaces the draft only on a yes.
 */
import { Button } from "../../kit/button.tsx";
import { Field, FormSection, PropertyGrid } from "../../kit/field.tsx";
import type { Confirm } from "../../kit/question/confirm.ts";
import { Switch } from "../../kit/switch.tsx";
import { resolveEffectsEnabled } from "../../state/appearance.ts";
import { withThemeColorScheme } from "../../state/terminal-scheme.ts";
import { useText } from "../../texts/index.ts";
import { applyDraft, useDraft } from "../draft-store.ts";
import { restoreDefaultSettings } from "../save-draft.ts";
import { ChoiceSetting } from "../setting-fields.tsx";

export function GeneralPage({ confirm }: { confirm: Confirm }) {
  const t = useText();
  // Takes the full record because the handlers build a complete new one from it. The appearance is
  // spread a second time inside, so that switching the effects keeps its other fields.
  const draft = useDraft((settings) => settings);
  return (
    <>
      <FormSection>
        <PropertyGrid aligned className="settings-general">
          <ChoiceSetting
            label={t("settings.theme")}
            span={2}
            value={draft.theme}
            options={[
              { value: "dark", label: t("settings.dark") },
              { value: "light", label: t("settings.light") },
            ]}
            onChange={(theme) => applyDraft(withThemeColorScheme({ ...draft, theme }, theme))}
          />
          <Field
            label={t("settingsExt.effectsEnabled")}
            htmlFor="settings-effects"
            span={2}
            description={t("settingsExt.effectsEnabledHint")}
          >
            <Switch
              id="settings-effects"
              checked={resolveEffectsEnabled(draft.appearance)}
              onChange={(effectsEnabled) =>
                applyDraft({ ...draft, appearance: { ...draft.appearance, effectsEnabled } })
              }
            />
          </Field>
          <ChoiceSetting
            label={t("settings.language")}
            span={2}
            value={draft.language}
            options={[
              { value: "zh-CN", label: t("settings.chinese") },
              { value: "en-US", label: "English" },
            ]}
            onChange={(language) => applyDraft({ ...draft, language })}
          />
        </PropertyGrid>
      </FormSection>
      <FormSection>
        <Button variant="secondary" size="compact" onClick={() => restoreDefaultSettings(confirm)}>
          {t("settingsExt.resetDefaultSettings")}
        </Button>
      </FormSection>
    </>
  );
}
