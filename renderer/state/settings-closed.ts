import { useAppStore } from "./app-store.ts";

/**
 * Calls the listener when the settings dialog has gone. The dialog reads stored data that the page does not take over,
 * but the core assumes that a page holds what it has read last. Code that saves from an older copy has to read the data
 * again first.
 */
export const onSettingsClosed = (listener: () => unknown): (() => void) =>
  useAppStore.subscribe((now, before) => {
    if (before.isPreviewingSettings && !now.isPreviewingSettings) listener();
  });
