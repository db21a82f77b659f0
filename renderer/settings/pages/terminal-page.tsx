/*
 * Builds the terminal page from sections for text, cursor, behavior, background and color schemes.
 * The text and cursor sections read the draft's terminal settings and hand updateTerminal just the
 * changed field. Small components cover the repeated cases: TerminalSwitch for an on-off setting
 * and FontSetting for a font box with suggestions, both told by the setting's name which field to
 * read and write. The background and color scheme sections are given the confirm function, which
 * the other sections do not need.
 */
import { useMemo } from "react";
import { DEFAULT_SETTINGS } from "../../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../../bridge/records/settings.ts";
import { Button } from "../../kit/button.tsx";
import { Field, FormSection, PropertyGrid } from "../../kit/field.tsx";
import type { Confirm } from "../../kit/question/confirm.ts";
import { Select } from "../../kit/select/select.tsx";
import { Switch } from "../../kit/switch.tsx";
import { THEME_CURSOR_COLOR } from "../../state/terminal-scheme.ts";
import { fontInUse } from "../../terminal/font-in-use.ts";
import { type PlainTextKey, useText } from "../../texts/index.ts";
import { BackgroundSection } from "../backgrounds/background-section.tsx";
import { ColorSchemeSection } from "../color-schemes/color-scheme-section.tsx";
import { updateTerminal, useDraft } from "../draft-store.ts";
import { ChoiceSetting, NumberSetting, TextSetting } from "../setting-fields.tsx";

type TerminalSettings = AppSettings["terminal"];
/**
 * The names of the boolean fields: cursorBlink stays, while fontSize, a number, maps to never and
 * drops out of the union. A switch for a field of another type thus fails to compile. The -? keeps
 * optional fields from adding undefined to the union.
 */
type SwitchKey = {
  [Key in keyof TerminalSettings]-?: TerminalSettings[Key] extends boolean ? Key : never;
}[keyof TerminalSettings];

/**
 * The keys double as names of terminal settings: FontSetting uses them to index both the draft and
 * the defaults. The lists only suggest; the text box takes other names too.
 */
const FONT_SUGGESTIONS = {
  fontFamily: ["Consolas", "Cascadia Code", "JetBrains Mono", "Fira Code", "Source Code Pro", "Courier New"],
  fontFamilyCN: ["Microsoft YaHei", "SimSun", "SimHei", "KaiTi", "FangSong", "NSimSun"],
};

/**
 * Pairs of a text key and the value stored as cursor color. The last value is a marker for the
 * theme's color, so its swatch is painted with the accent color instead. The constant assertion
 * keeps the exact text keys, which t can then check.
 */
const CURSOR_COLORS = [
  ["settingsExt.cursorGreen", "#00ff00"],
  ["settingsExt.cursorWhite", "#ffffff"],
  ["settingsExt.cursorRed", "#ff4444"],
  ["settingsExt.cursorBlue", "#4488ff"],
  ["settingsExt.cursorYellow", "#ffdd44"],
  ["settingsExt.cursorCyan", "#00dddd"],
  ["settingsExt.cursorOrange", "#ff8844"],
  ["settingsExt.cursorTheme", THEME_CURSOR_COLOR],
] as const;

export function TerminalPage({ confirm }: { confirm: Confirm }) {
  const t = useText();
  return (
    <div className="settings-terminal">
      <TextSection />
      <CursorSection />
      <FormSection title={t("settingsLabels.behavior")}>
        <PropertyGrid>
          <TerminalSwitch setting="smoothRendering" label="settingsLabels.smoothRendering" />
          <TerminalSwitch setting="textShadow" label="settingsLabels.textShadow" />
          <TerminalSwitch setting="bellEnabled" label="settingsLabels.bellEnabled" />
          <TerminalSwitch setting="bellSound" label="settingsLabels.bellSound" />
        </PropertyGrid>
      </FormSection>
      <BackgroundSection confirm={confirm} />
      <ColorSchemeSection confirm={confirm} />
    </div>
  );
}

function TextSection() {
  const t = useText();
  const terminal = useDraft((draft) => draft.terminal);
  // Font size is limited to whole numbers; line height and letter spacing move in tenths, so these
  // two leave out the integer flag.
  return (
    <FormSection title={t("settingsExt.textSection")}>
      <PropertyGrid>
        <FontSetting setting="fontFamily" label={t("settings.englishFont")} />
        <FontSetting setting="fontFamilyCN" label={t("settings.chineseFont")} />
        <NumberSetting
          label={t("settings.fontSize")}
          value={terminal.fontSize}
          min={6}
          max={72}
          integer
          onValueChange={(fontSize) => updateTerminal({ fontSize })}
        />
        <ChoiceSetting
          label={t("settingsExt.fontWeight")}
          value={terminal.fontWeight}
          options={[
            { value: "normal", label: t("settingsExt.normal") },
            { value: "bold", label: t("settingsExt.bold") },
          ]}
          onChange={(fontWeight) => updateTerminal({ fontWeight })}
        />
        <NumberSetting
          label={t("settingsExt.lineHeight")}
          value={terminal.lineHeight}
          min={1}
          max={3}
          step={0.1}
          onValueChange={(lineHeight) => updateTerminal({ lineHeight })}
        />
        <NumberSetting
          label={t("settingsExt.letterSpacing")}
          value={terminal.letterSpacing}
          min={0}
          max={20}
          step={0.1}
          onValueChange={(letterSpacing) => updateTerminal({ letterSpacing })}
        />
      </PropertyGrid>
    </FormSection>
  );
}

/** The browser's own suggestions show only what matches the box, which is never empty here. */
function FontSetting({ setting, label }: { setting: keyof typeof FONT_SUGGESTIONS; label: string }) {
  const t = useText();
  const font = useDraft((draft) => draft.terminal[setting]);
  // Only fontFamily is looked up. For fontFamilyCN the name is passed through, so the hint about a
  // missing font cannot appear for it. The result is kept until the font or the setting changes,
  // which spares the lookup on other renders.
  const used = useMemo(() => (setting === "fontFamily" ? fontInUse(font) : font), [setting, font]);
  // Serves both the text box and the suggestions. Deleting the last character puts the default
  // font into the draft at once, which is why the box does not stay empty.
  const choose = (name: string) => updateTerminal({ [setting]: name || DEFAULT_SETTINGS.terminal[setting] });
  return (
    <TextSetting
      className="settings-font"
      label={label}
      description={used !== font && t("settingsExt.fontMissing", { font: used })}
      placeholder={t("settingsExt.fontPlaceholder")}
      value={font}
      onChange={choose}
      after={
        <Select
          className="settings-font__suggestions"
          ariaLabel={t("settingsExt.fontPlaceholder")}
          value={font}
          options={FONT_SUGGESTIONS[setting].map((name) => ({ value: name, label: name }))}
          onChange={choose}
        />
      }
    />
  );
}

function CursorSection() {
  const t = useText();
  const terminal = useDraft((draft) => draft.terminal);
  // A swatch counts as pressed only on an exact match with the stored color, so a color from
  // outside the list, or one written differently such as #0F0, leaves them unpressed.
  return (
    <FormSection title={t("settingsExt.cursorInteraction")}>
      <PropertyGrid>
        <ChoiceSetting
          label={t("settings.cursorStyle")}
          value={terminal.cursorStyle}
          options={[
            { value: "block", label: t("settings.block") },
            { value: "underline", label: t("settings.underline") },
            { value: "beam", label: t("settings.bar") },
          ]}
          onChange={(cursorStyle) => updateTerminal({ cursorStyle })}
        />
        <NumberSetting
          label={t("settings.scrollbackLines")}
          value={terminal.scrollback}
          min={0}
          max={1_000_000}
          step={1000}
          integer
          onValueChange={(scrollback) => updateTerminal({ scrollback })}
        />
        <Field label={t("settings.cursorColor")} span={2}>
          <div className="settings-row wraps">
            {CURSOR_COLORS.map(([label, cursorColor]) => (
              <Button
                key={label}
                unstyled
                className="settings-swatch settings-cursor-color"
                style={{ backgroundColor: cursorColor === THEME_CURSOR_COLOR ? "var(--accent)" : cursorColor }}
                tooltip={t(label)}
                aria-label={t(label)}
                aria-pressed={terminal.cursorColor === cursorColor}
                onClick={() => updateTerminal({ cursorColor })}
              />
            ))}
          </div>
        </Field>
        <TerminalSwitch setting="cursorBlink" label="settingsExt.cursorBlink" />
        <TerminalSwitch setting="copyOnSelect" label="settings.copyOnSelect" />
        <TerminalSwitch setting="rightClickPaste" label="settings.rightClickPaste" />
      </PropertyGrid>
    </FormSection>
  );
}

function TerminalSwitch({ setting, label }: { setting: SwitchKey; label: PlainTextKey }) {
  const t = useText();
  // SwitchKey makes this a boolean, which the switch needs.
  const isOn = useDraft((draft) => draft.terminal[setting]);
  // The computed key turns the setting's name into the change, for example { cursorBlink: true }.
  return <Switch label={t(label)} checked={isOn} onChange={(checked) => updateTerminal({ [setting]: checked })} />;
}
