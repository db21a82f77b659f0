import { defaultSchemes } from "../../../bridge/records/color-schemes.ts";
import type { ColorScheme } from "../../../bridge/records/settings.ts";
import type { Confirm } from "../../kit/question/confirm.ts";
import { useAppStore } from "../../state/app-store.ts";
import { notify } from "../../state/notify.ts";
import { logFailure } from "../../state/page-log.ts";
import { isDefaultScheme } from "../../state/terminal-scheme.ts";
import { type PlainTextKey, t } from "../../texts/index.ts";
import { applyDraft, getDraft } from "../draft-store.ts";

/** The two default schemes are stored under Chinese names; until the user renames them, they follow the language. */
export function schemeName({ id, name }: ColorScheme): string {
  if (!isDefaultScheme(id) || !defaultSchemes.some((builtin) => builtin.id === id && builtin.name === name))
    return name;
  return t(id === "default-light" ? "settingsExt.schemeDefaultLight" : "settingsExt.schemeDefaultDark");
}

/** Choosing one of the two default schemes also sets the tone. Otherwise the theme would decide between the two. */
export function chooseScheme(colorSchemeId: string): void {
  const draft = getDraft();
  const backgroundTone = colorSchemeId === "default-light" ? "light" : "dark";
  const terminal = isDefaultScheme(colorSchemeId) ? ({ ...draft.terminal, backgroundTone } as const) : draft.terminal;
  applyDraft({ ...draft, colorSchemeId, terminal });
}

/** Replaces the scheme of its id, or adds it. Returns whether it is stored. */
export async function saveScheme(scheme: ColorScheme): Promise<boolean> {
  const isSaved = await changeList("settingsExt.colorSchemeSaveFailed", scheme.id, () =>
    storeSchemes((schemes) => {
      const place = schemes.findIndex(({ id }) => id === scheme.id);
      return place < 0 ? [...schemes, scheme] : schemes.with(place, scheme);
    }),
  );
  if (isSaved) notify("success", t("settingsExt.colorSchemeSaved"));
  return isSaved;
}

export async function deleteScheme({ id, name }: ColorScheme, confirm: Confirm): Promise<void> {
  const question = {
    title: t("settingsExt.colorSchemeDelete"),
    message: t("settingsExt.colorSchemeDeleteConfirm", { name }),
  };
  if (!(await confirm({ ...question, danger: true }))) return;
  await changeList("settingsExt.colorSchemeDeleteFailed", undefined, () =>
    storeSchemes((schemes) => schemes.filter((scheme) => scheme.id !== id)),
  );
}

export async function restoreColorSchemes(confirm: Confirm): Promise<void> {
  const question = {
    title: t("settingsExt.resetDefaultColorSchemes"),
    message: t("settingsExt.resetColorSchemesConfirm"),
  };
  if (!(await confirm({ ...question, danger: true }))) return;
  const { resetColorSchemes } = window.zyravik.store;
  if (await changeList("settingsExt.colorSchemeSaveFailed", getDraft().colorSchemeId, resetColorSchemes)) {
    notify("success", t("settingsExt.resetColorSchemesDone"));
  }
}

/** The list is stored at once. The choice is a value of the draft: the wanted scheme if it is there, else the first. */
async function changeList(failure: PlainTextKey, wantedId: string | undefined, change: () => Promise<ColorScheme[]>) {
  try {
    const schemes = await change();
    useAppStore.getState().setColorSchemes(schemes);
    const chosen = schemes.find(({ id }) => id === wantedId) ?? schemes[0];
    if (chosen) applyDraft({ ...getDraft(), colorSchemeId: chosen.id });
    return true;
  } catch (error) {
    logFailure("settings", error);
    notify("error", t(failure));
    return false;
  }
}

/** Starts from the stored list, to which another window may have added. */
async function storeSchemes(edit: (stored: ColorScheme[]) => ColorScheme[]): Promise<ColorScheme[]> {
  const { store } = window.zyravik;
  const stored = await store.getColorSchemes();
  const schemes = edit(stored);
  await store.saveColorSchemes(schemes, stored);
  return schemes;
}
