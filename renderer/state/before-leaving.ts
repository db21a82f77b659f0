import { logFailure } from "./page-log.ts";

type Save = () => unknown;

const saves = new Set<Save>();

/**
 * Registers what is saved a moment after the last change: `save` is called before the window closes or its page
 * reloads. The function returned unregisters it.
 */
export function onLeaving(save: Save): () => void {
  saves.add(save);
  return () => saves.delete(save);
}

/** Done when everything that waited is saved; a failed save doesn't keep the user from leaving. */
export async function saveBeforeLeaving(): Promise<void> {
  const results = await Promise.allSettled([...saves].map(async (save) => save()));
  for (const result of results) if (result.status === "rejected") logFailure("leaving", result.reason);
}

type Settle = () => Promise<boolean>;

const drafts = new Set<Settle>();

/**
 * Registers a dialog with entries of the user's. Before the window closes, `settle` asks about those that are not
 * saved, and returns whether they have been saved or given up. The function returned unregisters it.
 */
export function onClosing(settle: Settle): () => void {
  drafts.add(settle);
  return () => drafts.delete(settle);
}

/** Returns whether the open dialogs have nothing left to save. The one in front is asked first. */
export async function settleDrafts(): Promise<boolean> {
  for (const settle of [...drafts].reverse()) if (!(await settle())) return false;
  return true;
}
