/*
 * Turns one settings record into the next for every change to the terminal's background: adding,
 * removing, choosing or clearing a picture, and setting the tone. The functions are pure; callers
 * pass the current settings and apply the returned copy themselves. Three stored fields describe
 * the user's pictures, and `resolveCustomBackgroundList` merges them into one list on which
 * adding, removing, the limit and the stored form all rest. The color scheme changes along with
 * the tone only while it is one of the defaults, except that restoring the defaults replaces any
 * scheme.
 */
import type { AppSettings } from "../../../bridge/records/settings.ts";
import { defaultSchemeIdFor, isDefaultScheme } from "../../state/terminal-scheme.ts";
import type { PlainTextKey } from "../../texts/index.ts";

type TerminalSettings = AppSettings["terminal"];
export type BackgroundTone = NonNullable<TerminalSettings["backgroundTone"]>;

/** How many pictures of his own the user can add. A longer stored list is kept whole. */
export const CUSTOM_BACKGROUND_LIMIT = 32;

/** The pictures that come with the program; all of them are dark. */
export const BG_PRESETS: readonly { label: PlainTextKey; file: string }[] = [
  { label: "settingsExt.backgroundGraphite", file: "bg-terminal-graphite.jpg" },
  { label: "settingsExt.backgroundSilicon", file: "bg-premium-silicon.jpg" },
  { label: "settingsExt.backgroundPrism", file: "bg-3d-prism.jpg" },
  { label: "settingsExt.backgroundTealArray", file: "bg-idc-teal-array.jpg" },
  { label: "settingsExt.backgroundOpticGateway", file: "bg-idc-optic-gateway.jpg" },
  { label: "settingsExt.backgroundFiberCore", file: "bg-idc-fiber-core.jpg" },
  { label: "settingsExt.backgroundNeonCores", file: "bg-neon-server-cores.jpg" },
  { label: "settingsExt.backgroundHoloCube", file: "bg-neon-holo-cube.jpg" },
  { label: "settingsExt.backgroundDataPrism", file: "bg-data-weave-prism.jpg" },
  { label: "settingsExt.backgroundQuantum", file: "bg-data-weave-quantum.jpg" },
  { label: "settingsExt.backgroundOrbit", file: "bg-data-weave-orbit.jpg" },
  { label: "settingsExt.backgroundGreenFlow", file: "bg-neon-green-flow.jpg" },
  { label: "settingsExt.backgroundAurora", file: "bg-aurora-glassfall.jpg" },
  { label: "settingsExt.backgroundSpectrum", file: "bg-liquid-spectrum.jpg" },
  { label: "settingsExt.backgroundBloom", file: "bg-prismatic-bloom.jpg" },
  { label: "settingsExt.backgroundTitanium", file: "bg-titanium-vault.jpg" },
];

/**
 * For comparison only: "C:\\A.png" and "c:/a.PNG" both become "c:/a.png", while the stored path
 * keeps its spelling.
 */
const backgroundPathKey = (path: string): string => path.replaceAll("\\", "/").toLowerCase();

export const isSamePicture = (one: string, other: string | null | undefined): boolean =>
  backgroundPathKey(one) === backgroundPathKey(other ?? "");

/**
 * Presets are stored as bare file names and must match exactly; any other non-empty path counts as
 * the user's own.
 */
const isCustomPicture = (path: string | null | undefined): path is string =>
  Boolean(path) && !BG_PRESETS.some(({ file }) => file === path);

/** The user's own pictures, each once. Older versions stored a single one, and the active one may be listed nowhere. */
export function resolveCustomBackgroundList(terminal: TerminalSettings): string[] {
  const { customBackgroundImages: list, customBackgroundImage, backgroundImage } = terminal;
  // The single picture counts only when the list is missing or empty. The active one goes last, so
  // the listed order stays as it was.
  const paths = [...(list?.length ? list : [customBackgroundImage]), backgroundImage].filter(isCustomPicture);
  // Keeps a path only at its first place: in ["C:\\A.png", "/b.png", "/b.png"] the third finds its
  // match at 1, not 2, and drops out.
  return paths.filter((path, place) => paths.findIndex((other) => isSamePicture(path, other)) === place);
}

/**
 * Counts the merged list, so an active picture that is listed nowhere takes a place too.
 */
export const isCustomBackgroundAtLimit = (terminal: TerminalSettings): boolean =>
  resolveCustomBackgroundList(terminal).length >= CUSTOM_BACKGROUND_LIMIT;

export function addCustomBackground(settings: AppSettings, path: string): AppSettings {
  const list = resolveCustomBackgroundList(settings.terminal);
  // A listed picture keeps its place and old spelling in the list, while the active path takes the
  // new spelling.
  const isListed = list.some((listed) => isSamePicture(listed, path));
  return withTerminal(settings, {
    backgroundImage: path,
    customBackgroundImage: path,
    customBackgroundImages: isListed ? list : [...list, path].slice(0, CUSTOM_BACKGROUND_LIMIT),
  });
}

export function removeCustomBackground(settings: AppSettings, path: string): AppSettings {
  const list = resolveCustomBackgroundList(settings.terminal).filter((listed) => !isSamePicture(listed, path));
  // The single field moves to the last picture left, or becomes empty, so that it does not bring
  // the removed one back.
  const next = withTerminal(settings, { customBackgroundImages: list, customBackgroundImage: list.at(-1) ?? "" });
  // The active path has to be cleared as well, or the merged list would pick the picture up again.
  // The reset starts from `next` to keep the shortened list.
  return isSamePicture(path, settings.terminal.backgroundImage) ? resetBackground(next, "clear") : next;
}

export function resetBackground(settings: AppSettings, mode: "clear" | "restore-defaults"): AppSettings {
  // Both modes drop the active picture and return the tone to "auto", which also moves a default
  // scheme to the one for the theme.
  const cleared = chooseTone(withTerminal(settings, { backgroundImage: "" }), "auto");
  if (mode === "clear") return cleared;
  // Both fields are emptied, since the single one is read whenever the list is empty.
  const emptied = withTerminal(cleared, { customBackgroundImages: [], customBackgroundImage: "" });
  // Set without asking which scheme was chosen: "dracula" survives "clear" but not
  // "restore-defaults".
  return { ...emptied, colorSchemeId: defaultSchemeIdFor(settings.theme) };
}

export function choosePreset(settings: AppSettings, file: string): AppSettings {
  const next = withTerminal(settings, { backgroundImage: file });
  // The presets are dark, so a default scheme is switched to the dark tone. With a scheme of the
  // user's choice the tone stays too.
  return isDefaultScheme(settings.colorSchemeId) ? chooseTone(next, "dark") : next;
}

/** A default scheme follows the tone; any other stays. */
export function chooseTone(settings: AppSettings, backgroundTone: BackgroundTone): AppSettings {
  const next = withTerminal(settings, { backgroundTone });
  if (!isDefaultScheme(settings.colorSchemeId)) return next;
  return { ...next, colorSchemeId: defaultSchemeIdFor(settings.theme, backgroundTone) };
}

/** The form in which the user's pictures are saved; older versions read the single one. */
export function withStoredBackgrounds(settings: AppSettings): AppSettings {
  const { backgroundImage } = settings.terminal;
  const list = resolveCustomBackgroundList(settings.terminal);
  // The single field holds the active picture if it is the user's own, otherwise the last in the
  // list. With a preset active and "/old.png" listed, it is "/old.png".
  return withTerminal(settings, {
    customBackgroundImages: list,
    customBackgroundImage: isCustomPicture(backgroundImage) ? backgroundImage : (list.at(-1) ?? ""),
  });
}

/**
 * Copies the record and its `terminal` part, so the settings passed in stay unchanged.
 */
const withTerminal = (settings: AppSettings, patch: Partial<TerminalSettings>): AppSettings => ({
  ...settings,
  terminal: { ...settings.terminal, ...patch },
});
