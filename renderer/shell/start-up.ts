import type { AppSettings, ColorScheme } from "../../bridge/records/settings.ts";
import { useAppStore } from "../state/app-store.ts";
import { useConnectionStore } from "../state/connection-store.ts";
import { keepIfEqual } from "../state/keep-if-equal.ts";
import { logFailure } from "../state/page-log.ts";
import { isDetachedWindow } from "../state/window-kind.ts";
import { useWorkbenchStore } from "../state/workbench-store.ts";
import { switchLanguage } from "../texts/index.ts";
import { showReleaseNotes } from "../updates/release-notes/pending-notes.ts";
import { takeLegacyRateLimit } from "./legacy-rate-limit.ts";

/** Loads what the user works with in this window. A part that fails keeps none of the others from it. */
export async function startWindow(): Promise<void> {
  const parts = await Promise.allSettled([
    loadSettings(),
    useConnectionStore.getState().loadConnections(),
    // The history of a detached window comes with its tab.
    isDetachedWindow || useAppStore.getState().loadCommandHistory(),
  ]);
  for (const part of parts) if (part.status === "rejected") logFailure("start-up", "初始化失败:", part.reason);
  useWorkbenchStore.setState({ settingsReady: true });
  await stampVersion();
}

async function loadSettings(): Promise<void> {
  const { store } = window.zyravik;
  const readingSchemes = store.getColorSchemes().catch((error) => {
    logFailure("start-up", "初始化失败:", error);
    return []; // The settings work without them.
  });
  const settings = await takeLegacyRateLimit(await store.getSettings());
  await showSettings(settings, await readingSchemes);
}

/** Reads the settings and the colour schemes again, which another window may have changed. */
export async function refreshSettings(): Promise<void> {
  const { store } = window.zyravik;
  const before = useAppStore.getState();
  const [settings, schemes] = await Promise.all([store.getSettings(), store.getColorSchemes()]);
  const now = useAppStore.getState();
  // What the user tries out in the settings dialog stays; when that closes, the window is refreshed.
  if (now.isPreviewingSettings) return;
  // The user has changed a setting here while it was being read. His change is newer, so everything is read again.
  if (now.settings !== before.settings || now.theme !== before.theme) return refreshSettings();
  const hasChanged = keepIfEqual(now.settings, settings) !== now.settings;
  if (hasChanged || keepIfEqual(now.colorSchemes, schemes) !== now.colorSchemes) await showSettings(settings, schemes);
}

async function showSettings(settings: AppSettings, schemes: ColorScheme[]): Promise<void> {
  const { setSettings, setColorSchemes, setColorScheme } = useAppStore.getState();
  setSettings(settings);
  setColorSchemes(schemes);
  const scheme = schemes.find(({ id }) => id === settings.colorSchemeId) ?? schemes[0];
  if (settings.colorSchemeId && scheme) setColorScheme(scheme);
  await switchLanguage(settings.language);
}

/** Shows what is new since the version that was used last, and remembers this one in its place. */
async function stampVersion(): Promise<void> {
  try {
    const lastSeenVersion = await window.zyravik.system.getAppVersion();
    const { settings, setSettings } = useAppStore.getState();
    if (!settings || settings.lastSeenVersion === lastSeenVersion) return;
    showReleaseNotes(settings.lastSeenVersion, lastSeenVersion);
    const stamped = { ...settings, lastSeenVersion };
    setSettings(stamped);
    await window.zyravik.store.saveSettings(stamped, settings);
  } catch (error) {
    logFailure("start-up", error);
  }
}
