import { useAppStore } from "../state/app-store.ts";
import type { Theme } from "../state/appearance.ts";
import { notify } from "../state/notify.ts";
import { changeTheme } from "./change-theme.ts";

/** `changeTheme` for the controls of this window. */
export function switchTheme(theme: Theme): Promise<boolean> {
  const { setTheme, setSettings } = useAppStore.getState();
  return changeTheme(theme, {
    getState: useAppStore.getState,
    setTheme,
    setSettings,
    saveSettings: window.zyravik.store.saveSettings,
    notifyError: (message) => notify("error", message),
  });
}
