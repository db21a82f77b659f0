import { parentPort } from "node:worker_threads";
import type { PagePort } from "../../../desktop/types.ts";
import { makePageScope } from "../page-scope.ts";

/** What the thread and its test say to each other: messages of the page's port, calls, questions and their answers. */
export type ThreadMessage =
  | { kind: "port"; text: string }
  | { kind: "call" | "question"; id: number; name: string; args: unknown[] }
  | { kind: "answer"; id: number; value?: unknown; error?: string };

const pagePort: PagePort = {
  send: (text) => post({ kind: "port", text }),
  onMessage: null,
  pathForFile: (file) => (file as File & { path: string }).path,
};

export function post(message: ThreadMessage): void {
  parentPort?.postMessage(message);
}

const waiting = new Map<number, (value: never) => void>();
let lastId = 0;

/** Asks the test what the user would answer. */
export const askUser = <Answer>(name: string, ...args: unknown[]): Promise<Answer> =>
  new Promise((resolve) => {
    const id = ++lastId;
    waiting.set(id, resolve);
    post({ kind: "question", id, name, args });
  });

/** Lets the test call these functions. */
export function answerCalls(functions: Record<string, (...args: never[]) => unknown>): void {
  parentPort?.on("message", async (message: ThreadMessage) => {
    if (message.kind === "port") return pagePort.onMessage?.(message.text);
    const { id } = message;
    if (message.kind === "answer") {
      waiting.get(id)?.(message.value as never);
      waiting.delete(id);
      return;
    }
    try {
      const value = await functions[message.name]?.(...(message.args as never[]));
      post({ kind: "answer", id, value });
    } catch (error) {
      post({ kind: "answer", id, error: String((error as Error).stack ?? error) });
    }
  });
}

makePageScope(pagePort);
