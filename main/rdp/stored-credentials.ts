import { SerialQueue } from "../utils/serial-queue.ts";
import { runCommand } from "./system-programs.ts";

/**
 * Stores credentials where the system's Remote Desktop client looks for them. The system keeps only one per host, so it
 * is removed when the last session with that host has ended.
 */
export class StoredCredentials {
  readonly #users = new Map<string, Set<string>>();
  readonly #queue = new SerialQueue();

  async store(sessionId: string, host: string, username: string, password: string): Promise<void> {
    const users = this.#usersOf(host).add(sessionId);
    try {
      await this.#queue.run(() =>
        runCommand("cmdkey", [`/generic:TERMSRV/${host}`, `/user:${username}`, `/pass:${password}`]),
      );
    } catch (error) {
      users.delete(sessionId);
      throw error;
    }
  }

  async release(sessionId: string, host: string): Promise<void> {
    const users = this.#usersOf(host);
    users.delete(sessionId);
    await this.#queue.run(async () => {
      if (users.size > 0) return;
      // The client no longer needs the credential, and it does not matter if it has already been removed.
      await runCommand("cmdkey", [`/delete:TERMSRV/${host}`]).catch(() => {});
    });
  }

  #usersOf(host: string): Set<string> {
    const key = host.toLowerCase();
    const users = this.#users.get(key) ?? new Set<string>();
    this.#users.set(key, users);
    return users;
  }
}
