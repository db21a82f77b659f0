/*
 * Shows the background choices as a grid of toggle buttons and writes each choice to the settings
 * draft. What is selected is read from the draft, and a click computes new settings with the
 * functions from `backgrounds.ts` and hands them to `applyDraft`, which shows them in the window
 * at once. Two things come from outside the page asynchronously: the folder of the built-in
 * pictures, fetched after mounting, and the path the user picks in the file dialog.
 */
import { ImagePlus, X } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "../../kit/button.tsx";
import { joinClasses } from "../../kit/join-classes.ts";
import { errorMessage } from "../../state/error-message.ts";
import { toLocalAssetUrl } from "../../state/local-asset-url.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { t, useText } from "../../texts/index.ts";
import { applyDraft, getDraft, updateTerminal, useDraft } from "../draft-store.ts";
import {
  addCustomBackground,
  BG_PRESETS,
  CUSTOM_BACKGROUND_LIMIT,
  choosePreset,
  isCustomBackgroundAtLimit,
  isSamePicture,
  removeCustomBackground,
  resetBackground,
  resolveCustomBackgroundList,
} from "./backgrounds.ts";

const PICTURE_EXTENSIONS = ["jpg", "jpeg", "png", "gif", "webp", "bmp"];

/** No picture, the built-in ones, the user's own, and the button that adds one. */
export function PictureGrid() {
  // Shadows the imported `t`, which `selectPicture` uses because it runs outside rendering and
  // cannot call a hook.
  const t = useText();
  const terminal = useDraft((draft) => draft.terminal);
  const folder = useBackgroundFolder();
  const isAtLimit = isCustomBackgroundAtLimit(terminal);
  const limit = CUSTOM_BACKGROUND_LIMIT;
  const addText = isAtLimit ? t("settingsExt.backgroundLimitTooltip", { limit }) : t("settingsExt.chooseBackground");
  // The click handlers call `getDraft()` instead of using the rendered `terminal`, so they start
  // from the draft as it is at the click. A preset is compared by its exact file name, a picture
  // of the user's by `isSamePicture`, since the active path may be spelled differently from the
  // listed one. Until the folder is known, the preset buttons work but show no image.
  return (
    <>
      <fieldset className="settings-pictures" aria-label={t("settings.backgroundImage")}>
        <Button
          {...cell(t("settingsExt.backgroundNone"))}
          aria-pressed={!terminal.backgroundImage}
          onClick={() => applyDraft(resetBackground(getDraft(), "clear"))}
        >
          {t("settingsExt.backgroundNone")}
        </Button>
        {BG_PRESETS.map(({ label, file }) => (
          <Button
            key={file}
            {...cell(t(label), "is-preset")}
            aria-pressed={terminal.backgroundImage === file}
            onClick={() => applyDraft(choosePreset(getDraft(), file))}
          >
            {folder && <img src={toLocalAssetUrl(`${folder}/${file}`)} alt="" decoding="async" />}
          </Button>
        ))}
        {resolveCustomBackgroundList(terminal).map((path) => (
          <CustomPicture key={path} path={path} isSelected={isSamePicture(path, terminal.backgroundImage)} />
        ))}
        <Button
          {...cell(addText)}
          disabled={isAtLimit}
          icon={<ImagePlus aria-hidden="true" />}
          onClick={selectPicture}
        />
      </fieldset>
      {isAtLimit && <p className="settings-hint">{t("settingsExt.backgroundLimitReached", { limit })}</p>}
    </>
  );
}

/**
 * The cells mostly show a picture and no text, so the name serves as both tooltip and accessible
 * label. `className` may be false so that callers can write a condition inline.
 */
const cell = (name: string, className?: string | false) => ({
  unstyled: true,
  className: joinClasses("settings-swatch settings-picture", className),
  tooltip: name,
  "aria-label": name,
});

function CustomPicture({ path, isSelected }: { path: string; isSelected: boolean }) {
  const t = useText();
  // Set when the image fails to load. The "!" then takes the image's place, so nothing is loaded
  // again until the user clicks.
  const [isMissing, setMissing] = useState(false);
  // The picture's file may exist again by now.
  const choose = () => {
    // Renders the image again, which makes the browser try once more; a second failure brings the
    // "!" back.
    setMissing(false);
    // Only the picture changes. Unlike a preset, whose darkness is known, it leaves tone and
    // scheme alone.
    updateTerminal({ backgroundImage: path });
  };
  // The remove button sits beside the picture button, not in it, because HTML does not allow a
  // button inside a button.
  return (
    <div className="settings-pictures__custom">
      <Button
        {...cell(
          t(isMissing ? "settingsExt.customBackgroundMissing" : "settingsExt.customBackground"),
          isMissing && "is-missing",
        )}
        aria-pressed={isSelected}
        onClick={choose}
      >
        {isMissing ? "!" : <img src={toLocalAssetUrl(path)} alt="" decoding="async" onError={() => setMissing(true)} />}
      </Button>
      <Button
        unstyled
        className="settings-pictures__remove"
        icon={<X aria-hidden="true" />}
        data-tooltip={t("settingsExt.forgetCustomBackground")}
        aria-label={t("settingsExt.forgetCustomBackground")}
        onClick={() => applyDraft(removeCustomBackground(getDraft(), path))}
      />
    </div>
  );
}

async function selectPicture(): Promise<void> {
  try {
    const filters = [{ name: t("settings.backgroundImage"), extensions: PICTURE_EXTENSIONS }];
    const path = await window.zyravik.system.selectFile({ title: t("settings.backgroundImage"), filters });
    // No path means nothing was chosen, and the draft stays. `getDraft()` is called after the
    // wait, so changes made while the picker was open are kept.
    if (path) applyDraft(addCustomBackground(getDraft(), path));
  } catch (error) {
    // The general text stands in when the error has no message of its own.
    notify("error", errorMessage(error) || t("settingsExt.selectImageFailed"));
  }
}

/** Where the built-in pictures lie; empty until that is known. */
function useBackgroundFolder(): string {
  const [folder, setFolder] = useState("");
  useEffect(() => {
    // Asked once per mount. On failure the folder stays empty, so the presets remain without
    // images but can still be chosen.
    window.zyravik.system.getBgPath().then(setFolder, (error) => logFailure("settings", error));
  }, []);
  return folder;
}
