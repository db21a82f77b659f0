import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";

/** The quiet time after the last change before it is saved. */
export const QUICK_COMMAND_SAVE_DELAY = 500;

interface QuickCommandSnapshot {
  commands: QuickCommand[];
  groups: QuickCommandGroup[];
  /** The same for the same content. */
  key: string;
}

const snapshot = (commands: QuickCommand[], groups: QuickCommandGroup[]): QuickCommandSnapshot => ({
  commands,
  groups,
  key: JSON.stringify([commands, groups]),
});

interface PersistenceOptions {
  /** Done when both lists are stored. */
  save(commands: QuickCommand[], groups: QuickCommandGroup[]): Promise<unknown>;
  onError(error: unknown): void;
  delayMs?: number;
}

export type QuickCommandPersistence = ReturnType<typeof createQuickCommandPersistence>;

/**
 * Saves the lists a moment after their last change, one save after another, and only what is not stored yet. Before
 * `markLoaded` nothing is saved: lists that could not be read must not be replaced.
 */
export function createQuickCommandPersistence({
  save,
  onError,
  delayMs = QUICK_COMMAND_SAVE_DELAY,
}: PersistenceOptions) {
  let isDisposed = false;
  let storedKey: string | undefined;
  let latest: QuickCommandSnapshot | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastStep = Promise.resolve();

  async function saveLatest(): Promise<void> {
    if (!latest || latest.key === storedKey) return;
    const { commands, groups, key } = latest;
    try {
      await save(commands, groups);
      storedKey = key;
    } catch (error) {
      onError(error);
    }
  }

  /** Saves at once what waits; done when no save is in flight any more. */
  function flush(): Promise<void> {
    clearTimeout(timer);
    lastStep = lastStep.then(saveLatest);
    return lastStep;
  }

  return {
    flush,
    /** The lists as the store has them. */
    markLoaded(commands: QuickCommand[], groups: QuickCommandGroup[]): void {
      storedKey = snapshot(commands, groups).key;
    },
    schedule(commands: QuickCommand[], groups: QuickCommandGroup[]): void {
      if (isDisposed || storedKey === undefined) return;
      latest = snapshot(commands, groups);
      clearTimeout(timer);
      // What to save is decided then: even a change that was taken back may be in flight to the store by now.
      timer = setTimeout(flush, delayMs);
    },
    /** Takes no more changes; what waits is saved at once. */
    dispose(): Promise<void> {
      isDisposed = true;
      return flush();
    },
  };
}
