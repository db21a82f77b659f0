import { SerialQueue } from "../utils/serial-queue.ts";
import { runCommand } from "./system-programs.ts";

/**
 * The credentials that the system's Remote Desktop client finds for its hosts. The system keeps one for each host, so
 * it stays until the last session with that host has ended.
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
      // The client has had its use of it; a credential that is already gone is as good.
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
