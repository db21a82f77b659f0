/*
 * Edits the display and drive settings of a remote desktop in the draft. The flags
 * customResolution and adaptive, the resolutionMode and the size depend on each other, so a
 * handler that alters several of them does it in one change. Where a new size replaces the old
 * one, the drafts of the number fields are dropped first, because a draft would otherwise be shown
 * instead. A size picked from the list is cut to the work area, while width and height can be
 * typed only under "custom".
 */
import { Field, FormSection, PropertyGrid } from "../../kit/field.tsx";
import { Select } from "../../kit/select/select.tsx";
import { Switch } from "../../kit/switch.tsx";
import { useText } from "../../texts/index.ts";
import { useEditor } from "./editor-store.ts";
import { NumberField } from "./fields.tsx";
import {
  DEFAULT_RDP_DISPLAY,
  getDisplaySize,
  getRdpResolutionOption,
  getWorkAreaSize,
  RDP_RESOLUTION_OPTIONS,
  type Size,
  sizeKey,
} from "./rdp-display.ts";
import { rdpRanges } from "./validate-connection.ts";

/**
 * Prefix shared by the ids "rdp-width" and "rdp-height", for dropping their drafts and naming them
 * as touched.
 */
const SIZE_FIELDS = "rdp-";

/**
 * How a remote desktop is shown, and what of this computer it may use. A size of its own and fitting exclude each
 * other.
 */
export function RdpSection() {
  const t = useText();
  const { config, changeRdp, dropDrafts } = useEditor();
  const { customResolution = false, adaptive = false, redirectDrives = false } = config.rdp ?? {};

  // Starts from the screen's size, cut to the work area. A 1920 × 1080 screen with a 40 pixel
  // taskbar gives 1920 × 1040, which is no preset, so the list then shows "custom" and both fields
  // can be edited.
  const turnResolution = (isOn: boolean) => {
    dropDrafts(SIZE_FIELDS);
    if (!isOn) changeRdp({ customResolution: false, resolutionMode: "auto" }, SIZE_FIELDS);
    else {
      const size = withinWorkArea(getDisplaySize());
      changeRdp({ customResolution: true, resolutionMode: "preset", adaptive: false, ...size }, SIZE_FIELDS);
    }
  };
  // Turning off clears just this flag. Turning on also gives up the user's own size, which hides
  // the resolution fields.
  const turnFitting = (isOn: boolean) => {
    if (!isOn) return changeRdp({ adaptive: false });
    dropDrafts(SIZE_FIELDS);
    changeRdp({ adaptive: true, customResolution: false, resolutionMode: "auto" }, SIZE_FIELDS);
  };

  return (
    <>
      <FormSection title={t("connectionDialog.rdpDisplay")}>
        <div className="connection-dialog__switches">
          <Switch
            label={t("connectionDialog.rdpResolutionSettings")}
            checked={customResolution}
            onChange={turnResolution}
          />
          {customResolution && <Resolution />}
          <Switch label={t("connectionDialog.rdpAdaptive")} checked={adaptive} onChange={turnFitting} />
        </div>
      </FormSection>
      <FormSection title={t("connectionDialog.rdpResources")}>
        <Switch
          label={t("connectionDialog.rdpRedirectDrives")}
          checked={redirectDrives}
          onChange={(isOn) => changeRdp({ redirectDrives: isOn })}
        />
      </FormSection>
    </>
  );
}

function Resolution() {
  const t = useText();
  const { config, changeRdp, dropDrafts } = useEditor();
  const { width, height } = { ...DEFAULT_RDP_DISPLAY, ...config.rdp };
  const choice = getRdpResolutionOption(config.rdp);
  const display = getDisplaySize();
  const workArea = getWorkAreaSize();
  const ranges = rdpRanges();

  // The screen's size has an entry of its own and would appear twice. In a work area of 1920 ×
  // 1040, 1600 × 900 is offered but 1680 × 1050 is not, as it is too high.
  const presets = RDP_RESOLUTION_OPTIONS.filter(
    (size) => sizeKey(size) !== sizeKey(display) && size.width <= workArea.width && size.height <= workArea.height,
  );
  // The key "custom" matches no size, so only the mode changes and the present width and height
  // remain as a starting point.
  const choose = (key: string) => {
    const size = [display, ...presets].find((option) => sizeKey(option) === key);
    if (!size) return changeRdp({ resolutionMode: "custom", customResolution: true, adaptive: false });
    // Comparing by identity works because find returns the display object itself. Choosing it
    // means "auto" and clears customResolution, so this whole block disappears.
    const isDisplay = size === display;
    dropDrafts(SIZE_FIELDS);
    changeRdp(
      {
        resolutionMode: isDisplay ? "auto" : "preset",
        customResolution: !isDisplay,
        adaptive: false,
        ...withinWorkArea(size),
      },
      SIZE_FIELDS,
    );
  };

  return (
    <PropertyGrid className="connection-dialog__resolution">
      <Field label={t("connectionDialog.rdpResolution")} htmlFor="rdp-resolution" layout="stacked">
        <Select
          id="rdp-resolution"
          value={choice}
          options={[
            { value: "custom", label: t("connectionDialog.rdpResolutionCustom") },
            { value: sizeKey(display), label: `${sizeText(display)} (${t("connectionDialog.currentDisplay")})` },
            ...presets.map((size) => ({ value: sizeKey(size), label: sizeText(size) })),
          ]}
          onChange={choose}
        />
      </Field>
      <NumberField
        id="rdp-width"
        label={t("connectionDialog.rdpWidth")}
        layout="stacked"
        value={width}
        range={ranges.width}
        disabled={choice !== "custom"}
        onCommit={(value) => changeRdp({ width: value })}
      />
      <span aria-hidden="true">×</span>
      <NumberField
        id="rdp-height"
        label={t("connectionDialog.rdpHeight")}
        layout="stacked"
        value={height}
        range={ranges.height}
        disabled={choice !== "custom"}
        onCommit={(value) => changeRdp({ height: value })}
      />
    </PropertyGrid>
  );
}

const sizeText = ({ width, height }: Size): string => `${width} × ${height}`;

/**
 * Cuts each side on its own, so the proportions may change.
 */
function withinWorkArea({ width, height }: Size): Size {
  const workArea = getWorkAreaSize();
  return { width: Math.min(width, workArea.width), height: Math.min(height, workArea.height) };
}
