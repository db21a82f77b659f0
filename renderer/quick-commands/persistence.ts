import type { QuickCommand, QuickCommandGroup } from "../../bridge/records/quick-commands.ts";

/** The quiet time after the last change before it is saved. */
const QUICK_COMMAND_SAVE_DELAY = 500;

interface QuickCommandSnapshot {
  commands: QuickCommand[];
  groups: QuickCommandGroup[];
  /** Equal for lists of equal content. */
  key: string;
}

const snapshot = (commands: QuickCommand[], groups: QuickCommandGroup[]): QuickCommandSnapshot => ({
  commands,
  groups,
  key: JSON.stringify([commands, groups]),
});

interface PersistenceOptions {
  /** Done when both lists are stored. `before` holds them as they were last read or saved here. */
  save(
    commands: QuickCommand[],
    groups: QuickCommandGroup[],
    before?: { commands: QuickCommand[]; groups: QuickCommandGroup[] },
  ): Promise<unknown>;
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
  let stored: QuickCommandSnapshot | undefined;
  let latest: QuickCommandSnapshot | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastStep = Promise.resolve();

  async function saveLatest(): Promise<void> {
    if (!latest || latest.key === stored?.key) return;
    const saved = latest;
    try {
      await save(saved.commands, saved.groups, stored && { commands: stored.commands, groups: stored.groups });
      stored = saved;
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
    /** After a flush: the last save has failed. */
    hasUnsaved: (): boolean => latest !== undefined && latest.key !== stored?.key,
    /** The lists as the store has them. */
    markLoaded(commands: QuickCommand[], groups: QuickCommandGroup[]): void {
      stored = snapshot(commands, groups);
    },
    schedule(commands: QuickCommand[], groups: QuickCommandGroup[]): void {
      if (isDisposed || stored === undefined) return;
      latest = snapshot(commands, groups);
      clearTimeout(timer);
      // Whether there is anything to save is only decided then. A change that was undone meanwhile may already be on
      // its way to the store, and has to be saved again.
      timer = setTimeout(flush, delayMs);
    },
    /** Takes no more changes; what waits is saved at once. */
    dispose(): Promise<void> {
      isDisposed = true;
      return flush();
    },
  };
}
