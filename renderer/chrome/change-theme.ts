import type { AppSettings } from "../../bridge/records/settings.ts";
import type { Theme } from "../state/appearance.ts";
import { errorMessage } from "../state/error-message.ts";
import { withThemeColorScheme } from "../state/terminal-scheme.ts";
import { t } from "../texts/index.ts";

interface ThemeDependencies {
  getState(): { theme: Theme; settings: AppSettings | null };
  /** Shows a theme at once, without saving it. */
  setTheme(theme: Theme): void;
  setSettings(settings: AppSettings): void;
  saveSettings(settings: AppSettings, before: AppSettings): Promise<unknown>;
  notifyError(message: string): void;
}

let themeChangePending = false;

/**
 * Switches this window to a theme and saves the choice; a theme that can't be saved is taken back. Returns whether the
 * theme is in place. One switch runs at a time, whichever control starts it.
 */
export async function changeTheme(theme: Theme, dependencies: ThemeDependencies): Promise<boolean> {
  if (themeChangePending) return false;
  const { getState, setTheme, setSettings, saveSettings, notifyError } = dependencies;
  const previous = getState();
  if (previous.theme === theme && previous.settings?.theme === theme) return true;

  themeChangePending = true;
  setTheme(theme);
  try {
    if (previous.settings) {
      const settings = withThemeColorScheme({ ...previous.settings, theme }, theme);
      await saveSettings(settings, previous.settings);
      setSettings(settings);
    }
    return true;
  } catch (error) {
    setTheme(previous.theme);
    notifyError(t("app.saveThemeFailed", { message: errorMessage(error) || String(error) }));
    return false;
  } finally {
    themeChangePending = false;
  }
}
