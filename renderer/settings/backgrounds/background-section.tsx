import { RotateCcw } from "lucide-react";
import { Button } from "../../kit/button.tsx";
import { FormSection, PropertyGrid } from "../../kit/field.tsx";
import type { Confirm } from "../../kit/question/confirm.ts";
import { SegmentedControl } from "../../kit/segmented-control.tsx";
import { useAppStore } from "../../state/app-store.ts";
import { isDefaultScheme } from "../../state/terminal-scheme.ts";
import { t, useText } from "../../texts/index.ts";
import { applyDraft, getDraft, updateTerminal, useDraft } from "../draft-store.ts";
import { SettingRow } from "../setting-fields.tsx";
import { type BackgroundTone, chooseTone, resetBackground } from "./backgrounds.ts";
import { PictureGrid } from "./picture-grid.tsx";
import "./backgrounds.css";

export function BackgroundSection({ confirm }: { confirm: Confirm }) {
  const t = useText();
  const { backgroundImage, backgroundTone, backgroundOpacity, backgroundBlur } = useDraft((draft) => draft.terminal);
  const hasPicture = Boolean(backgroundImage);
  return (
    <FormSection title={t("settingsExt.backgroundSection")} className="settings-stack">
      <PictureGrid />
      <div className="settings-row wraps">
        <SegmentedControl<BackgroundTone>
          label={t("settingsExt.backgroundTone")}
          value={backgroundTone ?? "auto"}
          disabled={hasPicture}
          options={[
            { value: "auto", label: t("settingsExt.backgroundToneAuto") },
            { value: "light", label: t("settingsExt.backgroundToneLight") },
            { value: "dark", label: t("settingsExt.backgroundToneDark") },
          ]}
          onChange={(tone) => applyDraft(chooseTone(getDraft(), tone))}
        />
        <Button
          variant="secondary"
          size="compact"
          icon={<RotateCcw aria-hidden="true" />}
          tooltip={t("settingsExt.restoreBackgroundDefaultsTooltip")}
          onClick={() => restoreBackgroundDefaults(confirm)}
        >
          {t("settingsExt.restoreBackgroundDefaults")}
        </Button>
      </div>
      {hasPicture && <p className="settings-hint">{t("settingsExt.backgroundToneDisabledHint")}</p>}
      <PropertyGrid>
        <Slider
          label={`${t("settings.opacity")} ${Math.round(backgroundOpacity * 100)}%`}
          value={backgroundOpacity}
          max={1}
          step={0.05}
          disabled={!hasPicture}
          onChange={(value) => updateTerminal({ backgroundOpacity: value })}
        />
        <Slider
          label={`${t("settings.blur")} ${backgroundBlur}px`}
          value={backgroundBlur}
          max={100}
          step={1}
          disabled={!hasPicture}
          onChange={(value) => updateTerminal({ backgroundBlur: value })}
        />
      </PropertyGrid>
      {!hasPicture && <p className="settings-hint">{t("settingsExt.backgroundControlsDisabledHint")}</p>}
    </FormSection>
  );
}

interface SliderProps {
  label: string;
  value: number;
  max: number;
  step: number;
  disabled: boolean;
  onChange(value: number): void;
}

function Slider({ label, onChange, ...range }: SliderProps) {
  return (
    <SettingRow label={label}>
      {(id) => (
        <input
          {...range}
          id={id}
          type="range"
          min={0}
          className="settings-slider"
          onChange={(event) => onChange(event.target.valueAsNumber)}
        />
      )}
    </SettingRow>
  );
}

async function restoreBackgroundDefaults(confirm: Confirm): Promise<void> {
  const scheme = useAppStore.getState().colorSchemes.find(({ id }) => id === getDraft().colorSchemeId);
  if (scheme && !isDefaultScheme(scheme.id)) {
    const isConfirmed = await confirm({
      title: t("settingsExt.restoreBackgroundDefaultsConfirmTitle"),
      message: t("settingsExt.restoreBackgroundDefaultsConfirmMessage", { name: scheme.name }),
    });
    if (!isConfirmed) return;
  }
  applyDraft(resetBackground(getDraft(), "restore-defaults"));
}
