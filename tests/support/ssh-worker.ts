import { Worker } from "node:worker_threads";
import { errorFrom } from "../../bridge/error-kinds.ts";
import type {
  MessageFromWorker,
  MessageToWorker,
  SshRequest,
  SshRequestResults,
  SshWorkerConfig,
  SshWorkerData,
} from "../../main/ssh/protocol.ts";
import type { Scope } from "./ssh-server.ts";

type MessageFrom<Type extends MessageFromWorker["type"]> = MessageFromWorker & { type: Type };
/** Of a command only the output is given. */
type Results = Omit<SshRequestResults, "exec"> & { exec: string };
type WithoutId<Message> = Message extends unknown ? Omit<Message, "id"> : never;

/** Drives the thread of an SSH session by its messages alone, in the core's place. */
export class SshWorker {
  /** Characters that the shell has written. */
  outputLength = 0;
  readonly messages: MessageFromWorker[] = [];
  readonly #thread: Worker;
  readonly #watchers = new Set<() => void>();
  #output: string[] = [];
  #lastId = 0;
  #isBusy = false;
  #untakenLength = 0;
  #untakenFlows: { id: number; size: number }[] = [];

  constructor(scope: Scope, config: SshWorkerConfig, environment: Record<string, string> = {}) {
    this.#thread = new Worker(new URL("../../main/ssh/worker/worker.ts", import.meta.url), {
      env: { ...process.env, SSH_AUTH_SOCK: "", ...environment },
    });
    this.#thread.postMessage({ sessionId: "test", config } satisfies SshWorkerData);
    scope.after(() => this.#thread.terminate());
    this.#thread.on("message", (message: MessageFromWorker) => {
      if (message.type === "data") {
        this.#output.push(message.data);
        this.outputLength += message.data.length;
        this.#untakenLength += message.data.length;
        if (!this.#isBusy) this.#takeOutput();
      } else {
        this.messages.push(message);
        if ("flow" in message) this.#untakenFlows.push(message.flow);
        if (!this.#isBusy) this.#takeFlows();
      }
      for (const watcher of this.#watchers) watcher();
    });
  }

  static async connect(
    scope: Scope,
    config: SshWorkerConfig,
    environment?: Record<string, string>,
  ): Promise<SshWorker> {
    const worker = new SshWorker(scope, config, environment);
    const first = await worker.next("connected", "error", "host-key-verify");
    if (first.type !== "connected") throw new Error(`Not connected: ${JSON.stringify(first)}`);
    return worker;
  }

  /** All of the shell's output so far. */
  get output(): string {
    return this.#output.join("");
  }

  send(message: MessageToWorker): void {
    this.#thread.postMessage(message);
  }

  /** A busy core is not done with what it gets until it is free again. */
  set isBusy(isBusy: boolean) {
    this.#isBusy = isBusy;
    if (isBusy) return;
    this.#takeOutput();
    this.#takeFlows();
  }

  #takeFlows(): void {
    for (const flow of this.#untakenFlows.splice(0)) this.send({ type: "flow-taken", ...flow });
  }

  #takeOutput(): void {
    this.send({ type: "data-ack", length: this.#untakenLength });
    this.#untakenLength = 0;
  }

  newId(): number {
    this.#lastId += 1;
    return this.#lastId;
  }

  /** Takes the oldest message of these types, waiting for it if need be. A session that fails ends the wait. */
  async next<Type extends MessageFromWorker["type"]>(...types: Type[]): Promise<MessageFrom<Type>> {
    const isWanted = ({ type }: MessageFromWorker) => (types as string[]).includes(type);
    const message = await this.take(
      (message): message is MessageFrom<Type | "error"> => isWanted(message) || message.type === "error",
    );
    if (!isWanted(message)) throw new Error(`The session has failed: ${JSON.stringify(message)}`);
    return message as MessageFrom<Type>;
  }

  async take<Message extends MessageFromWorker>(isWanted: (message: MessageFromWorker) => message is Message) {
    await this.until(() => this.messages.some(isWanted));
    const [message] = this.messages.splice(this.messages.findIndex(isWanted), 1);
    return message as Message;
  }

  /** Completes when the condition, looked at after every message, holds. */
  until(condition: () => boolean): Promise<void> {
    return new Promise((resolve) => {
      const watch = () => {
        if (!condition()) return;
        this.#watchers.delete(watch);
        resolve();
      };
      this.#watchers.add(watch);
      watch();
    });
  }

  async shows(text: string | RegExp): Promise<void> {
    const isIn = (shown: string) => (typeof text === "string" ? shown.includes(text) : text.test(shown));
    let shown = this.output;
    let seen = this.#output.length;
    if (isIn(shown)) return;
    await this.until(() => {
      // In a flood, to search all of it at every piece would take longer than the flood.
      shown = shown.slice(-4096) + this.#output.slice(seen).join("");
      seen = this.#output.length;
      return isIn(shown);
    });
  }

  /** Sends a request and waits for its reply, as the core's callers see it. */
  async request<Type extends SshRequest["type"]>(
    message: { type: Type } & WithoutId<SshRequest & { type: Type }>,
  ): Promise<Results[Type]> {
    const id = this.newId();
    this.send({ ...message, id } as unknown as SshRequest);
    return this.reply(id) as Promise<Results[Type]>;
  }

  async reply(id: number): Promise<Results[keyof Results]> {
    const isReply = (message: MessageFromWorker): message is MessageFromWorker & { id: number } =>
      "id" in message && message.id === id && /-(result|error|ready)$/.test(message.type);
    const reply = await this.take(isReply);
    if ("error" in reply) {
      throw Object.assign(errorFrom(reply), "code" in reply ? { code: reply.code } : {});
    }
    if (reply.type === "exec-result") {
      if (reply.code !== 0 && reply.stderr) throw new Error(reply.stderr);
      return reply.output;
    }
    if (reply.type === "listenForward-ready") return reply.port;
    return reply.type === "sftp-result" ? reply.result : undefined;
  }
}
