import { useAppStore } from "./app-store.ts";

/**
 * Calls the listener when the settings dialog has gone. The dialog reads stored data without showing it, and the core
 * takes a page's last read for what the page holds: whoever saves from an older copy has to read again.
 */
export const onSettingsClosed = (listener: () => unknown): (() => void) =>
  useAppStore.subscribe((now, before) => {
    if (before.isPreviewingSettings && !now.isPreviewingSettings) listener();
  });
