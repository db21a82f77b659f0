import { debugLog, messageOf } from "./logs.ts";

export type Cleanup = () => unknown;

/**
 * A lifetime, such as that of a window or a session. Code that starts something which must not outlive it registers the
 * cleanup here.
 */
export class Scope {
  readonly #name: string;
  readonly #deferred = new Set<{ cleanup: Cleanup }>();
  #ending: Promise<void> | undefined;

  /** The name appears in the log when a cleanup fails. */
  constructor(name: string) {
    this.#name = name;
  }

  /** Creates a scope that has already ended, for an owner that no longer exists. */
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
    // A cleanup may cancel another one that has not run yet.
    const cleanups = [...this.#deferred]
      .reverse()
      .map((entry) => () => this.#deferred.delete(entry) && entry.cleanup());
    resolve(runCleanups(this.#name, cleanups));
    return promise;
  }
}

/**
 * Starts the cleanups in order, without waiting for one before starting the next. Failures are logged, never thrown.
 */
export async function runCleanups(owner: string, cleanups: Cleanup[]): Promise<void> {
  await Promise.all(
    cleanups.map(async (cleanup) => {
      try {
        await cleanup();
      } catch (error) {
        debugLog("cleanup", `${owner} failed: ${messageOf(error)}`);
      }
    }),
  );
}
