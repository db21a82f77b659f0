import { logFailure } from "./page-log.ts";

type Save = () => unknown;

const saves = new Set<Save>();

/**
 * For what is saved a moment after the last change: `save` is called at once before the window closes or its page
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
