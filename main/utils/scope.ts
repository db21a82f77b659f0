import { debugLog, messageOf } from "./logs.ts";

export type Cleanup = () => unknown;

/** A lifetime. Whoever starts something that must not outlive it registers the cleanup here. */
export class Scope {
  readonly #name: string;
  readonly #deferred = new Set<{ cleanup: Cleanup }>();
  #ending: Promise<void> | undefined;

  /** The name appears in the log when a cleanup fails. */
  constructor(name: string) {
    this.#name = name;
  }

  /** Stands for an owner that is gone already. */
  static ended(name: string): Scope {
    const scope = new Scope(name);
    void scope.end();
    return scope;
  }

  get isEnded(): boolean {
    return this.#ending !== undefined;
  }

  /**
   * Runs the cleanup when the scope ends, or at once if it has ended. Work that finishes earlier calls the returned
   * function, which cancels the cleanup without running it.
   */
  defer(cleanup: Cleanup): () => void {
    const entry = { cleanup };
    if (this.isEnded) void runCleanups(this.#name, [cleanup]);
    else this.#deferred.add(entry);
    return () => void this.#deferred.delete(entry);
  }

  /** Starts every cleanup, newest first, and resolves when all have settled. Later calls only wait for that. */
  end(): Promise<void> {
    if (this.#ending !== undefined) return this.#ending;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#ending = promise;
    // An earlier cleanup may cancel a later one.
    const cleanups = [...this.#deferred]
      .reverse()
      .map((entry) => () => this.#deferred.delete(entry) && entry.cleanup());
    resolve(runCleanups(this.#name, cleanups));
    return promise;
  }
}

/** Starts the cleanups in order, none waiting for another. Failures are logged, never thrown. */
export async function runCleanups(owner: string, cleanups: Cleanup[]): Promise<void> {
  await Promise.all(
    cleanups.map(async (cleanup) => {
      try {
        await cleanup();
      } catch (error) {
        debugLog("[cleanup]", `${owner} failed: ${messageOf(error)}`);
      }
    }),
  );
}
