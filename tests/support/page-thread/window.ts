/*
 * Runs a page's script in a worker thread and joins it to a bridged page here. Port texts pass
 * through unchanged both ways. Calls go to the thread and are settled by its answers, while the
 * thread's questions go to the `answer` function and their results return.
 */
import { Worker } from "node:worker_threads";
import type { openBridgedPage } from "../bridged-page.ts";
import type { ThreadMessage } from "./port.ts";

type Answer = (name: string, args: unknown[]) => unknown;

/** A window whose page runs without a browser, in a thread of its own, and talks to the core of this process. */
export class ThreadWindow {
  readonly #worker: Worker;
  readonly #page: ReturnType<typeof openBridgedPage>;
  /**
   * Holds only calls made from here. The thread numbers its questions itself, so question 1 and
   * call 1 can be open together; the message's kind tells them apart.
   */
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;

  /** `script` is the page; `answer` is the user, who gets its questions. */
  constructor(script: string, page: ReturnType<typeof openBridgedPage>, answer: Answer) {
    this.#page = page;
    this.#worker = new Worker(new URL(script, import.meta.url));
    page.port.onMessage = (text) => this.#post({ kind: "port", text });
    // An uncaught error ends the thread, so no answer can follow: open calls fail with it instead
    // of hanging.
    this.#worker.on("error", (error) => {
      for (const { reject } of this.#waiting.values()) reject(error);
      this.#waiting.clear();
    });
    this.#worker.on("message", async (message: ThreadMessage) => {
      if (message.kind === "port") return page.port.send(message.text);
      if (message.kind !== "answer") {
        return this.#post({ kind: "answer", id: message.id, value: await answer(message.name, message.args) });
      }
      const call = this.#waiting.get(message.id);
      this.#waiting.delete(message.id);
      // Errors cross as text, usually the thread's stack, which becomes this message.
      if (message.error) call?.reject(new Error(message.error));
      else call?.resolve(message.value);
    });
  }

  call<Result>(name: string, ...args: unknown[]): Promise<Result> {
    const id = ++this.#lastId;
    const result = Promise.withResolvers<unknown>();
    this.#waiting.set(id, result);
    this.#post({ kind: "call", id, name, args });
    return result.promise as Promise<Result>;
  }

  async close(): Promise<void> {
    this.#page.close();
    await this.#worker.terminate();
  }

  #post(message: ThreadMessage): void {
    this.#worker.postMessage(message);
  }
}
