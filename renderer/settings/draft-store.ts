import { create } from "zustand";
import { isSame } from "../../bridge/json.ts";
import { DEFAULT_SETTINGS } from "../../bridge/records/default-settings.ts";
import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import { useAppStore } from "../state/app-store.ts";
import { keptDraft } from "../state/dialog-drafts.ts";
import { logFailure } from "../state/page-log.ts";
import type { ShortcutId } from "../state/shortcut-bindings.ts";
import { switchLanguage } from "../texts/index.ts";

interface DraftState {
  /** What the pages edit, and the window shows meanwhile. */
  draft: AppSettings;
  /** What the window goes back to: the settings as the dialog found them, or as it last saved them. */
  baseline: AppSettings;
  baselineScheme: ColorScheme | null;
  isSaving: boolean;
  /** The action whose key combination is being recorded; it outlasts a visit to another page. */
  recordingId: ShortcutId | null;
}

/** The state of the window's one settings dialog. */
export const useDraftStore = create<DraftState>()(() => ({
  draft: DEFAULT_SETTINGS,
  baseline: DEFAULT_SETTINGS,
  baselineScheme: null,
  isSaving: false,
  recordingId: null,
}));

export const getDraft = (): AppSettings => useDraftStore.getState().draft;

export const useDraft = <Value>(select: (draft: AppSettings) => Value): Value =>
  useDraftStore(({ draft }) => select(draft));

export const isDirty = ({ draft, baseline }: DraftState): boolean => !isSame(draft, baseline);

/**
 * Begins with the settings in force, or with the draft from before a crash. The function returned takes back whatever
 * was not saved by then.
 */
export function openDraft(): () => void {
  const { settings, colorScheme } = useAppStore.getState();
  const kept = keptDraft<Pick<DraftState, "draft" | "baseline">>("settings");
  const baseline = kept?.baseline ?? settings ?? DEFAULT_SETTINGS;
  useDraftStore.setState({ draft: baseline, baseline, baselineScheme: colorScheme, recordingId: null });
  useAppStore.setState({ isPreviewingSettings: true });
  if (kept) applyDraft(kept.draft);
  return () => {
    restorePreview();
    useAppStore.setState({ isPreviewingSettings: false });
  };
}

export function applyDraft(draft: AppSettings): void {
  // A file picker or the core may answer after the dialog has gone.
  if (!useAppStore.getState().isPreviewingSettings) return;
  useDraftStore.setState({ draft });
  showSettings(draft, useAppStore.getState().colorScheme);
}

export function restorePreview(): void {
  const { baseline, baselineScheme } = useDraftStore.getState();
  useDraftStore.setState({ draft: baseline });
  showSettings(baseline, baselineScheme ?? useAppStore.getState().colorSchemes[0] ?? null);
}

/** Makes the saved record the new baseline. */
export function commitDraft(saved: AppSettings): void {
  showSettings(saved, useAppStore.getState().colorScheme);
  useDraftStore.setState({ draft: saved, baseline: saved, baselineScheme: useAppStore.getState().colorScheme });
}

function showSettings(settings: AppSettings, fallbackScheme: ColorScheme | null): void {
  const { setSettings, setColorScheme, colorSchemes, settings: shown } = useAppStore.getState();
  setSettings(settings);
  setColorScheme(colorSchemes.find(({ id }) => id === settings.colorSchemeId) ?? fallbackScheme);
  if (settings.language !== shown?.language)
    switchLanguage(settings.language).catch((error) => logFailure("settings", error));
}

/** A value given as `undefined` leaves the record. */
const sectionUpdater =
  <Section extends "terminal" | "ssh" | "sftp" | "proxy">(section: Section) =>
  (patch: Partial<AppSettings[Section]>): void => {
    const draft = getDraft();
    const values = Object.entries({ ...draft[section], ...patch }).filter(([, value]) => value !== undefined);
    applyDraft({ ...draft, [section]: Object.fromEntries(values) });
  };

export const updateTerminal = sectionUpdater("terminal");
export const updateSsh = sectionUpdater("ssh");
export const updateSftp = sectionUpdater("sftp");
export const updateProxy = sectionUpdater("proxy");
