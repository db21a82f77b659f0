import { applyChanges } from "../../bridge/apply-changes.ts";
import { kindOf } from "../../bridge/error-kinds.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings } from "../../bridge/records/settings.ts";
import type { Confirm } from "../kit/question/confirm.ts";
import { errorMessage } from "../state/error-message.ts";
import { notify } from "../state/notify.ts";
import { logFailure } from "../state/page-log.ts";
import { t } from "../texts/index.ts";
import { withStoredBackgrounds } from "./backgrounds/backgrounds.ts";
import { applyDraft, commitDraft, useDraftStore } from "./draft-store.ts";

/**
 * Saves the values that the user has changed, and keeps all others as they are stored now. Returns whether that
 * succeeded.
 */
export async function saveDraft(): Promise<boolean> {
  const { draft, baseline, isSaving } = useDraftStore.getState();
  if (isSaving) return false;
  useDraftStore.setState({ isSaving: true });
  try {
    const sealed = await sealProxyPassword(draft, baseline);
    const stored = await readStoredSettings();
    const changed = stored ? (applyChanges(baseline, sealed, stored) as AppSettings) : sealed;
    const record = withStoredBackgrounds(mergeNonDraftSettings(changed, stored));
    await window.zyravik.store.saveSettings(record, stored);
    commitDraft(record);
    notify("success", t("settings.settingsSaved"));
    return true;
  } catch (error) {
    const isRejected = kindOf(error) === "invalid";
    if (isRejected) logFailure("settings", "save failed:", errorMessage(error));
    const detail = isRejected ? t("settingsExt.saveFailedDetail") : errorMessage(error) || t("settingsExt.cannotSave");
    notify("error", `${t("settingsExt.saveFailed")}: ${detail}`);
    return false;
  } finally {
    useDraftStore.setState({ isSaving: false });
  }
}

/** The defaults become the draft; they are stored only when that is saved. */
export async function restoreDefaultSettings(confirm: Confirm): Promise<void> {
  const question = { title: t("settingsExt.resetDefaultSettings"), message: t("settingsExt.resetConfirmMessage") };
  if (!(await confirm({ ...question, danger: true }))) return;
  const stored = (await readStoredSettings()) ?? useDraftStore.getState().baseline;
  applyDraft(mergeNonDraftSettings(structuredClone(DEFAULT_SETTINGS), stored));
  notify("success", t("settingsExt.resetSettingsDone"));
}

/** The draft with the stored values of what no page of the dialog edits: others write these. */
function mergeNonDraftSettings(draft: AppSettings, stored: AppSettings | undefined): AppSettings {
  if (!stored) return draft;
  const { bookmarks = draft.sftp.bookmarks, transferRateLimit = draft.sftp.transferRateLimit } = stored.sftp;
  const lastExePath = stored.lastExePath || draft.lastExePath;
  return {
    ...draft,
    window: stored.window,
    sftp: { ...draft.sftp, bookmarks, transferRateLimit },
    ...(lastExePath && { lastExePath }),
  };
}

/**
 * Encrypted in the page, which knows that the password was typed. The core takes a text that looks encrypted for an
 * encrypted one.
 */
async function sealProxyPassword(draft: AppSettings, baseline: AppSettings): Promise<AppSettings> {
  const { password } = draft.proxy;
  if (!password || password === baseline.proxy.password) return draft;
  return { ...draft, proxy: { ...draft.proxy, password: await window.zyravik.system.encryptPassword(password) } };
}

async function readStoredSettings(): Promise<AppSettings | undefined> {
  try {
    return await window.zyravik.store.getSettings();
  } catch (error) {
    logFailure("settings", error);
    return undefined;
  }
}
