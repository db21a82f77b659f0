const CACHE_MAX = 500;

/** A cache whose entries expire. When it is full, the entry that was stored first is removed. */
export class ExpiringCache<Value> {
  readonly #entries = new Map<string, { value: Value; expiresAt: number }>();

  get(key: string): Value | undefined {
    const entry = this.#entries.get(key);
    if (entry && entry.expiresAt > Date.now()) return entry.value;
    this.#entries.delete(key);
    return undefined;
  }

  set(key: string, value: Value, lifeMs: number): void {
    const [oldest = ""] = this.#entries.keys();
    if (this.#entries.size >= CACHE_MAX) this.#entries.delete(oldest);
    this.#entries.set(key, { value, expiresAt: Date.now() + lifeMs });
  }
}
