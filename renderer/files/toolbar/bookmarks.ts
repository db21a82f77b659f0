import { useAppStore } from "../../state/app-store.ts";
import { errorMessage } from "../../state/error-message.ts";
import { notify } from "../../state/notify.ts";
import { t } from "../../texts/index.ts";

type Bookmarks = Record<string, string[]>;

/** A connection without bookmarks has no entry. */
function updateBookmarkRecord(
  record: Bookmarks | undefined,
  connectionId: string,
  path: string,
  isPresent: boolean,
): Bookmarks {
  const { [connectionId]: before = [], ...others } = structuredClone(record ?? {});
  const paths = isPresent ? [...new Set([...before, path])] : before.filter((other) => other !== path);
  return paths.length > 0 ? { ...others, [connectionId]: paths } : others;
}

let lastSave = Promise.resolve();

/** Adds or removes a bookmark. Each change waits for the one before it, which it would otherwise undo. */
export function persistBookmark(connectionId: string, path: string, isPresent: boolean): Promise<void> {
  lastSave = lastSave
    .then(() => saveBookmark(connectionId, path, isPresent))
    .catch((error) => notify("error", t("sftp.saveBookmarkFailed", { error: errorMessage(error) })));
  return lastSave;
}

async function saveBookmark(connectionId: string, path: string, isPresent: boolean): Promise<void> {
  const { settings, setSettings } = useAppStore.getState();
  if (!settings) return;
  const bookmarks = updateBookmarkRecord(settings.sftp.bookmarks, connectionId, path, isPresent);
  await window.zyravik.store.saveSettings({ ...settings, sftp: { ...settings.sftp, bookmarks } }, settings);
  // Other settings may have changed while these were saved.
  const newest = useAppStore.getState().settings ?? settings;
  setSettings({ ...newest, sftp: { ...newest.sftp, bookmarks } });
}
