import { create } from "zustand";
import { compareVersion, notesAfterVersion, type VersionNote } from "./version-notes.ts";

/** The notes that the user has yet to close. */
export const usePendingNotes = create<{ notes: VersionNote[]; currentVersion: string } | null>(() => null);

/** Shows what is new when this version is newer than the one that was used last. */
export function showReleaseNotes(lastSeenVersion: string | undefined, currentVersion: string): void {
  const notes = notesAfterVersion(lastSeenVersion);
  if (notes.length === 0 || compareVersion(currentVersion, lastSeenVersion ?? "") <= 0) return;
  usePendingNotes.setState({ notes, currentVersion });
}
